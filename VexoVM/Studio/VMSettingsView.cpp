/*
 * Lays out the settings page: preferences, AI and command line cards, then versions and logs. The
 * rows are tied to fields of VexoVMSettings by pointers to members, so one helper serves many
 * settings. Values are read from viewModel.settings, and where a change touches more than one
 * field, or a part of the AI configuration, it goes through viewModel.updateSettings in a single
 * edit. Choosing a folder and saving or clearing a key are coroutines, since they wait for the
 * user or for an operation.
 */
#include "VexoVM/Studio/VMSettingsView.h"
#include "Platform/UI/Desktop/CompositorHints.h"
#include "VexoKit/AIViews/VexoAIUnifiedSettingsCard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Views/VexoLanguagePicker.h"
#include "VexoKit/Views/VexoVersionAndLogsView.h"
#include "VexoVM/Controller/Assistant/VMStudioAssistant.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Look/Bindings.h"
#include "VexoVM/Look/CopyCost.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Studio/VMCommandLineCard.h"
#include <QGuiApplication>
#include <QSystemTrayIcon>
#include <set>

using namespace UI;

// Lets the user pick a folder for the setting that member points to. The coroutine is suspended
// while the panel is open and uses viewModel afterwards, so viewModel has to outlive it.
static QCoro::Task<> chooseFolder(VMStudioViewModel& viewModel, QString VexoVMSettings::*member) {
    Platform::OpenPanel panel;
    panel.files = false;
    panel.folders = true;
    const QStringList chosen = co_await viewModel.desktop.chooseFiles(panel);
    // Nothing chosen leaves the setting as it was, and spares the refreshes below. Past this line
    // first() has an element to return.
    if (chosen.isEmpty()) co_return;
    // The mount point is cleared in the same edit that sets the new root, so the new path is never
    // stored beside the old drive. A new folder for images leaves the mount point alone.
    viewModel.updateSettings([&](VexoVMSettings& settings) {
        settings.*member = chosen.first();
        if (member == &VexoVMSettings::vmStorageRootPath) settings.storageMountPoint.clear(); // its drive is this one
    });
    // Both refreshes come after the edit, as they are to find the new path in the settings.
    viewModel.images().refreshCachedImages();
    viewModel.refreshHostCapabilities(); // another drive has other room, and may copy in another way
}

// The path shown and the path changed come from the same member, so a row can't show one folder
// and set another. Both uses of this function pass a QString field of VexoVMSettings.
static View folderRow(VMStudioViewModel& viewModel, const QString& title, QString VexoVMSettings::*member) {
    const QString path = (*viewModel.settings).*member;
    // Each folder row has a button with the same word on it, so the accessible text adds the row's
    // title and its present path to tell them apart.
    return VexoLabelledRow(
        title,
        VexoButton(vexoText("Choose…", "Seç…"), {}, [&viewModel, member] { return chooseFolder(viewModel, member); })
            .accessible({}, title + ": " + path),
        path);
}

static View travelRow(VMStudioViewModel& viewModel) {
    // The set sorts the values and drops duplicates: a stored 30 gives 20, 25, 30, 35 and 50, a
    // stored 25 just the four usual ones. The present value thus has an entry to be shown by.
    QList<Choice<qint64>> thresholds;
    // A settings file may hold another one.
    for (const qint64 percent : std::set<qint64>{20, 25, 35, 50, viewModel.settings->autoTravelModeBatteryThreshold})
        thresholds.append({percent, QStringLiteral("%1%").arg(percent)});
    const QString title =
        vexoText("Auto-enable Travel Mode (Battery Saver) on battery ≤", "Pilde Seyahat Modunu otomatik aç (pil ≤)");
    const View threshold =
        PopUp(title, settingsField(viewModel, &VexoVMSettings::autoTravelModeBatteryThreshold), thresholds);
    // The switch carries no title of its own, because the row already shows it; the same words are
    // given to it as accessible text.
    const View on =
        Toggle(QString(), settingsField(viewModel, &VexoVMSettings::autoTravelModeOnBattery)).accessible(title);
    return VexoLabelledRow(title, Group({threshold, on}).with(ControlSize::Small));
}

// Works for an enum that has a facts() overload with labelEN and labelTR. The label is picked
// while the list is built, so a list kept over a change of language would still show the old one.
template<class E> static QList<Choice<E>> choicesOf() {
    QList<Choice<E>> choices;
    for (const E value : Platform::allCases<E>())
        choices.append({value, vexoText(facts(value).labelEN, facts(value).labelTR)});
    return choices;
}

static View closingPickers(VMStudioViewModel& viewModel) {
    using Quit = VMAppQuitBehavior;
    const QString closing = vexoText("When Closing VM Console Window", "VM Ekran Penceresi Kapatılınca");
    const QString quitting = vexoText("When Quitting VexoVM (Ctrl+Q)", "VexoVM Kapatılınca (Ctrl+Q)");
    // Written by hand and not with settingsField, because one choice sets two fields:
    // autoHibernateOnQuit becomes true for hibernateAndQuit and false for any other behaviour.
    // Code that sets appQuitBehavior elsewhere has to keep the pair in step too.
    const Binding<Quit> quit(viewModel.settings->appQuitBehavior, [&viewModel](Quit behavior) {
        viewModel.updateSettings([&](VexoVMSettings& settings) {
            settings.appQuitBehavior = behavior;
            settings.autoHibernateOnQuit = behavior == Quit::hibernateAndQuit;
        });
    });
    return Group({VexoPickerRow(closing, settingsField(viewModel, &VexoVMSettings::consoleCloseBehavior),
                                choicesOf<VMConsoleCloseBehavior>()),
                  VexoPickerRow(quitting, quit, choicesOf<Quit>())});
}

static View preferencesCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        using S = VexoVMSettings;
        // Ties a switch to a bool field by its member pointer. detail is a further note for the
        // row, and is left out where the title says enough.
        const auto toggle = [&](const QString& title, bool S::*member, const QString& detail = {}) {
            return VexoSwitchRow(title, settingsField(viewModel, member), detail);
        };
        // Shared by the two switches that act on running machines by themselves: pausing before
        // sleep and reclaiming memory.
        const QString notLegacy =
            vexoText("Not for VMs with a legacy BIOS.", "Eski BIOS'lu VM'ler için geçerli değil.");
        // Used for both tray rows, as hiding the taskbar icon also counts on the tray. It only
        // adds a note: the switch is still bound to its setting and can be changed.
        const QString noTray = QSystemTrayIcon::isSystemTrayAvailable()
                                   ? QString()
                                   : vexoText("No effect here: this desktop has no tray.",
                                              "Burada etkisiz: bu masaüstünde sistem tepsisi yok.");
        // Here too the row stays and the note tells that it does nothing on this desktop. Whether
        // it does is up to CompositorHints, asked when the card is built.
        const QString noCapture = CompositorHints::lendsShortcuts()
                                      ? QString()
                                      : vexoText("No effect here: under Wayland the desktop keeps its shortcuts.",
                                                 "Burada etkisiz: Wayland'de masaüstü kısayollarını bırakmaz.");
        // Only X11 lets a program keep its windows out of the taskbar.
        const bool canHide = QGuiApplication::platformName() == "xcb";
        // Either text names the language row in both languages, so someone who can't read the
        // current one still finds it.
        const QString language = vexoText("Language / Dil", "Dil / Language");
        // The two folders come first, set off by a divider from the switches. The port in the
        // gateway's title is taken from the settings, so the words follow the port that is set.
        return VexoTitledCard(
            {vexoText("VexoVM Pro Preferences", "VexoVM Pro Tercihleri"), "slider.horizontal.3"},
            {folderRow(viewModel, vexoText("VM Bundles Storage Root", "VM Depolama Klasörü"), &S::vmStorageRootPath),
             folderRow(viewModel, vexoText("Downloaded ISO / IPSW Cache", "İndirilen ISO / IPSW Klasörü"),
                       &S::imagesCacheDirectory),
             Divider(VexoGlassTokens::borderSubtle),
             toggle(vexoText("Auto-pause running VMs before this computer sleeps",
                             "Bilgisayar uykuya geçmeden çalışan VM'leri otomatik duraklat"),
                    &S::autoPauseOnHostSleep, notLegacy),
             toggle(vexoText("Auto-reclaim 25% idle guest RAM under host memory pressure (≥88% Auto-Balloon)",
                             "Ana makinede bellek basıncı ≥%88 olunca VM'lerden %25 boşta RAM'i otomatik geri al "
                             "(Auto-Balloon)"),
                    &S::autoReclaimRAMUnderPressure, notLegacy),
             travelRow(viewModel), closingPickers(viewModel),
             toggle(vexoText("Capture system keys inside VM display by default",
                             "VM ekranında sistem tuşlarını varsayılan yakala"),
                    &S::captureSystemKeysByDefault, noCapture),
             toggle(vexoText("Auto snapshot before every regular VM boot",
                             "Her normal VM açılışından önce otomatik snapshot al"),
                    &S::autoSnapshotBeforeBoot, copyCost(viewModel)),
             toggle(vexoText("Auto-sync VM host aliases (*.vexovm) to ~/.ssh/config",
                             "VM takma adlarını (*.vexovm) ~/.ssh/config ile oto-senkronize et"),
                    &S::autoSyncSSHConfig),
             toggle(vexoText("Enable Zero-Root *.vexovm.localhost Web Gateway (port {0})",
                             "Köksüz *.vexovm.localhost Web Ağ Geçidini Etkinleştir (port {0})",
                             {viewModel.settings->localDomainGatewayPort}),
                    &S::enableLocalDomainGateway),
             toggle(vexoText("Show System Tray quick controller", "Sistem Tepsisi hızlı denetleyicisini göster"),
                    &S::showMenuBarItem, noTray),
             when(canHide,
                  [&] {
                      // Left out altogether where canHide is false, unlike the rows above, which
                      // stay and explain themselves with a note.
                      return toggle(vexoText("Hide Taskbar icon (System Tray only)",
                                             "Görev Çubuğu ikonunu gizle (Sadece Sistem Tepsisi)"),
                                    &S::hideDockIcon, noTray);
                  }),
             VexoLabelledRow(language,
                             VexoLanguagePicker(Binding<VexoLanguage>(VexoLanguage::current(), [](VexoLanguage) {}),
                                                {.title = language, .showTitle = false})
                                 .width(250))});
    });
}

// Turns an operation into a yes or no for the AI card. Failure::of gives something that tests true
// when the operation failed, hence the negation. The operation is taken by value and moved on, so
// the coroutine owns it while it waits.
static QCoro::Task<bool> isCarriedOut(VMStudioViewModel& viewModel, Operation operation) {
    co_return !co_await Platform::Failure::of(viewModel.requested(std::move(operation)));
}

static View aiCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        auto& assistant = viewModel.assistant();
        // The card gets callbacks in place of the view model. An edit arrives as a function and is
        // applied to aiConfig inside updateSettings, so it works on the settings as they are then
        // and not on the copy the card was shown. Saving and clearing a key report back whether
        // they worked; connecting the local gateway is only requested, and its outcome isn't
        // returned to the card.
        const View card = VexoAIUnifiedSettingsCard(
            {.config = viewModel.settings->aiConfig,
             .onChangeConfig =
                 [&](const auto& edit) {
                     viewModel.updateSettings([&](VexoVMSettings& settings) { edit(settings.aiConfig); });
                 },
             .hasSavedAPIKey = assistant.hasSavedAPIKey(),
             .onFindOwnKey = [&](const VexoAIConfig& config) { return assistant.findsKey(config); },
             .onSaveAPIKey = [&](const QString& key) { return isCarriedOut(viewModel, assistant.saveAPIKey(key)); },
             .onClearAPIKey = [&] { return isCarriedOut(viewModel, assistant.clearAPIKey()); },
             .onConnectLocalAIGateway = [&] { viewModel.request(assistant.connectLocalGateway()); },
             .credits = {VexoCreditsAccountStore::shared(), viewModel.desktop, VMVisualStyle::accent()},
             .catalogStore = VexoAIModelCatalogStore::shared()});
        // Spawned and not awaited, so the card can appear without waiting for the search to end.
        const auto lookForKey = [&assistant] { Platform::spawn(assistant.lookForAPIKey()); };
        // The name of the account follows from the AI configuration. The key is looked for when
        // the card appears and again when this name changes; an edit that leaves the name as it is
        // starts no new search.
        const QString account = VMStore::keychainAccount(viewModel.settings->aiConfig);
        return card.onAppear(lookForKey).onChange(account, [lookForKey](const QString&) { lookForKey(); });
    });
}

View VMSettingsView(VMStudioViewModel& viewModel) {
    // Besides its name and version, it is lent the view model's logger and desktop, and needs
    // nothing else from the settings.
    const View versions = VexoVersionAndLogsView({.appName = "VexoVM",
                                                  .version = VexoAppVersion::current(),
                                                  .logger = viewModel.logger,
                                                  .desktop = viewModel.desktop});
    // Its bottom padding is 0, so that the gap to the versions below isn't counted twice.
    const View cards =
        Column(14, Leading, {preferencesCard(viewModel), aiCard(viewModel), VMCommandLineCard(viewModel)});
    return Scroll(Column(0, Leading, {cards.padding({16, 16, 16, 0}), versions})); // which has its own margin
}

/*
 * Builds a page of sample controls in titled cards. gallery() receives a State from its Component
 * and passes it by reference to the helpers, which bind their controls to its fields, so controls
 * in different cards can show and change the same value. The words are looked up while the views
 * are built, in the language of that moment. Most actions are empty; the suite's widgets read the
 * shared telemetry bus, so their content can differ from host to host.
 */
#include "Tests/VexoKit/Views/Gallery.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include "VexoKit/SuiteViews/VexoOffloadProgressBanner.h"
#include "VexoKit/SuiteViews/VexoSuiteQuickActionsStrip.h"
#include "VexoKit/SuiteViews/VexoVirtualMemoryBadgeView.h"
#include "VexoKit/Views/Feedback/VexoFeedbackSheet.h"
#include "VexoKit/Views/VexoLanguagePicker.h"
#include "VexoKit/Views/VexoVersionBadge.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// The starting values fit the controls bound to them: memory 12 lies on the steps of {4, 64, 4},
// cores 6 within {1, 8} and disk 96 on the steps of {8, 512, 8}. A new value should do so too.
struct State {
    Published<bool> retina{true}, sound{false}, locked{true}, open{true};
    Published<qint64> memory{12};
    Published<qint64> cores{6};
    Published<qint64> disk{96};
    Published<QString> name{"debian-12"}, notes{"ssh vexo@192.168.64.3"}, secret{"hunter22"}, search;
    // These hold the ids of choices and not their titles, so they must match an id in choices().
    // The cards in forms() compare against system as well.
    Published<QString> system{"linux"}, tab{"compute"};
};

// Used twice, for the "Options" button and for the context menu of the whole page. Both get the
// function itself and not a finished list. Its lines cover a shortcut, a disabled entry, a submenu
// with a tick and a destructive entry.
MenuItems machineMenu() {
    return {{.title = vexoText("Start", "Başlat"), .action = [] {}, .symbol = "play.fill", .shortcut = "Ctrl+R"},
            {.title = vexoText("Pause", "Duraklat"), .action = [] {}, .symbol = "pause.fill", .enabled = false},
            MenuDivider(),
            {.title = vexoText("Snapshots", "Snapshot'lar"),
             .symbol = "clock.arrow.circlepath",
             .items = {{.title = vexoText("Before the update", "Güncellemeden önce"), .checked = true},
                       {.title = vexoText("Fresh installation", "Yeni kurulum")}}},
            MenuDivider(),
            {.title = vexoText("Delete…", "Sil…"), .action = [] {}, .symbol = "trash", .role = Role::Destructive}};
}

View buttons() {
    const QString start = vexoText("Start", "Başlat"), remove = vexoText("Delete", "Sil"),
                  more = vexoText("More", "Diğer");
    const auto nothing = [] {};
    // One row of the same buttons, repeated for three sizes. The size is given to the row as a
    // whole and also to prominentButton, which takes it as an argument of its own.
    const auto set = [=](ControlSize size) {
        return Row(6, {Button(start, "play.fill", nothing), Button(remove, nothing, {.role = Role::Destructive}),
                       Button(start, nothing).with(prominentButton(size)),
                       Button(remove, nothing, {.role = Role::Destructive}).with(prominentButton(size)),
                       Button(more, nothing).with(borderlessButton()),
                       MenuButton(vexoText("Options", "Seçenekler"), "ellipsis", machineMenu)})
            .with(size);
    };
    // The button with the trash symbol shows no word, so .name supplies one; the keyboard test
    // fails for a reachable widget without an accessible name. The disabled button at the end is
    // left out by that test, which collects enabled widgets.
    return Group({Flow(8, 8,
                       {Button(start, "play.fill", nothing).with(VexoPrimaryButtonStyle()),
                        Button(vexoText("Snapshot", "Snapshot"), "camera.fill", nothing).with(VexoGlassButtonStyle()),
                        Button(vexoText("Tor", "Tor"), "lock.shield.fill", nothing).with(VexoGlassButtonStyle(true)),
                        Button(Symbol("trash"), nothing, {.role = Role::Destructive, .name = remove})
                            .with(VexoGlassButtonStyle()),
                        Button(start, nothing).with(VexoGlassButtonStyle()).disabled()}),
                  set(ControlSize::Regular), set(ControlSize::Small), set(ControlSize::Mini)});
}

// Several controls here share a binding, for example three for sound and two for system, so
// changing one shows whether the others follow. The same system is also set by the cards in
// forms().
View choices(State& s) {
    // The {} before Windows is an entry with neither id nor title. The names of the systems are
    // the same in all languages and so don't go through vexoText.
    const QList<Choice<QString>> systems{
        {"macos", "macOS", "apple.logo"}, {"linux", "Linux", "terminal.fill"}, {}, {"windows", "Windows", "macwindow"}};
    // Just the titles are translated. s.tab holds "disks" whether the segment reads "Disks" or
    // "Diskler", so a change of language keeps the selection.
    const QList<Choice<QString>> tabs{{"compute", vexoText("Compute", "Donanım"), "cpu.fill"},
                                      {"disks", vexoText("Disks", "Diskler"), "internaldrive.fill"},
                                      {"network", vexoText("Network", "Ağ"), "network"}};
    const QString retina = vexoText("Retina display", "Retina ekran"), sound = vexoText("Sound", "Ses");
    return Group(
        {Segments(vexoText("Section", "Bölüm"), s.tab, tabs),
         Flow(16, 10,
              {PopUp(vexoText("System", "Sistem"), s.system, systems),
               PopUp(vexoText("System", "Sistem"), s.system, systems).with(ControlSize::Small),
               Segments(vexoText("Section", "Bölüm"), s.tab, tabs).with(ControlSize::Small).width(230)}),
         Flow(16, 10,
              {Toggle(retina, s.retina), Toggle(sound, s.sound), Toggle(sound, s.sound).with(ControlSize::Small),
               Toggle(retina, s.retina).with(ToggleStyle::CheckBox), Toggle(sound, s.sound).with(ToggleStyle::CheckBox),
               Toggle(vexoText("Locked", "Kilitli"), s.locked).with(ToggleStyle::CheckBox).disabled()})});
}

// The stepper and the slider for memory get the Published value itself, while the label gets a
// number read as the row is built. Going up one step from 12 gives 16, and the label has to be
// built again to read "16 GB". Digits of equal width keep the row from shifting between two such
// numbers.
View numbers(State& s) {
    const QString memory = vexoText("Memory", "Bellek"), disk = vexoText("Disk", "Disk");
    // The cast to double further down matters: 96 / 512 in whole numbers is 0, and the bar would
    // stay empty until the disk reached 512. As a double it is 0.1875.
    return Group({Row(10, {Text(memory), Spacer(), Text(QString("%1 GB").arg(s.memory.get())).monospacedDigits().bold(),
                           Stepper(memory, s.memory, {4, 64, 4})}),
                  Slider(memory, s.memory, {4, 64, 4}),
                  Row(10, {Text(disk).font(TextStyle::Caption), Slider(disk, s.disk, {8, 512}).with(ControlSize::Small),
                           Text(QString("%1 GB").arg(s.disk.get())).font(TextStyle::Caption).monospacedDigits(),
                           Stepper(disk, s.disk, {8, 512, 8}).with(ControlSize::Small)}),
                  Row(10, {Spinner(), Spinner().with(ControlSize::Small), Spinner().with(ControlSize::Mini),
                           ProgressBar(double(s.disk.get()) / 512)}),
                  ProgressBar(0.62).tint(warning)});
}

View fields(State& s) {
    return Group({TextField(vexoText("Name", "Ad"), s.name),
                  TextField(vexoText("Password", "Parola"), s.secret, {.masked = true}),
                  vexoGlassInputField(TextField(vexoText("Search machines…", "Makine ara…"), s.search), 8, 10, 6),
                  TextArea(vexoText("Add notes for this VM…", "Bu VM için not ekleyin…"), s.notes, {2, 5})});
}

View marks(State& s) {
    // The list starts with the mark of the suite and gets one for each application named in the
    // loop, seven in all. The applications are listed by hand, so a new VexoAppIdentity appears
    // here once it is added to the loop.
    Views emblems{VexoBrandMark(28, VexoBrandMarkStyle::pellandSuite())};
    for (const auto app : {VexoAppIdentity::vexoVM, VexoAppIdentity::vexoTerminal, VexoAppIdentity::vexoContainers,
                           VexoAppIdentity::vexoMemory, VexoAppIdentity::vexoMonitor, VexoAppIdentity::vexoMusic})
        emblems.push_back(VexoBrandMark(28, VexoBrandMarkStyle::app(app)));
    // The two banners differ in their flag, so that both looks are on the page. The body of the
    // disclosure is passed as a function because it is built while the header is open; s.open
    // starts as true, so it is visible at first.
    return Group({Flow(12, 8, emblems),
                  Flow(12, 8,
                       {VexoToastBanner(vexoText("Snapshot saved", "Snapshot kaydedildi"), false),
                        VexoToastBanner(vexoText("The disk is full", "Disk dolu"), true)}),
                  Disclosure(Text(vexoText("Advanced", "Gelişmiş")).font(TextStyle::Headline), s.open, [] {
                      return Text(vexoText("What is below a header is built while it is open.",
                                           "Başlığın altındakiler yalnızca açıkken oluşturulur."))
                          .font(TextStyle::Caption)
                          .foreground(textSecondary);
                  })});
}

// Takes no State, as nothing here is bound to a value. The busy button is given .busy = true for
// good, so it stays in that look however long the page is open.
View badgesAndNotices() {
    const auto nothing = [] {};
    const QString copy = vexoText("Copy", "Kopyala");
    return Group(
        {Flow(8, 8,
              {VexoBadge("ONLINE", success, {.dot = true}), VexoBadge("12", textSecondary),
               VexoBadge(vexoText("Locked", "Kilitli"), warning, {.symbol = "lock.fill"}),
               VexoBadge("debian", accentViolet, {.size = 11, .plain = true})}),
         VexoNotice(
             vexoText("Its hardware can be changed once it has stopped.", "Donanım, durduktan sonra değişebilir."),
             warning,
             {.title = vexoText("The machine is running", "Makine çalışıyor"),
              .trailing = VexoButton(vexoText("Shut Down", "Kapat"), "power", nothing)}),
         VexoNotice(vexoText("The checksum matches.", "Sağlama toplamı doğru."), success),
         VexoWell(VexoSpread(Row(10, {VexoTile("internaldrive.fill", accentCyan), Text("data.img")}),
                             Group({VexoTintedButton(copy, "doc.on.doc", accentCyan, nothing),
                                    VexoSymbolButton("trash", vexoText("Remove", "Kaldır"), danger, nothing)}))),
         VexoWell(VexoCode("ssh debian-12.vexovm"), {.dark = true}),
         Row(8, {VexoBusyButton(vexoText("Checking", "Denetleniyor"), "checkmark", {.busy = true}, nothing),
                 VexoSymbolButton("doc.on.doc", copy, nothing)})});
}

// The selection of the cards lives in s.system, in lower case: "Linux" becomes "linux", which is
// the starting value, so that card is selected. Clicking "Windows" stores "windows", one of the
// ids in choices(), and the pop-ups there show it too.
View forms(State& s) {
    const auto choice = [&](const QString& name, const QColor& color) {
        // The action runs long after this call has ended, so it keeps its own copy of name, which
        // refers to a temporary string. s is captured by reference and has to live as long as the
        // card.
        return VexoSelectableCard(
            {.selected = *s.system == name.toLower(), .color = color}, [&s, name] { s.system = name.toLower(); },
            Row(8, {VexoTile("terminal.fill", color), Text(name).bold()}));
    };
    // The two pills have a fixed selection and empty actions, so clicking "BIOS" doesn't move it.
    // They show the two looks side by side and are no working choice.
    return Group({VexoStepperRow<qint64>(vexoText("Cores", "Çekirdekler"), s.cores, {1, 8}),
                  VexoSwitchRow(vexoText("Sound", "Ses"), s.sound, vexoText("From the next start", "Sonraki açılışta")),
                  VexoValueRow(vexoText("Address", "Adres"), "192.168.64.3"),
                  VexoField(vexoText("Host name", "Makine adı"), "debian", s.name),
                  VexoCardGrid({choice("Linux", warning), choice("Windows", accentCyan)}, 140, 10),
                  Row(6, {VexoSelectablePill(
                              {.selected = true}, [] {}, "UEFI"),
                          VexoSelectablePill(
                              {}, [] {}, "BIOS")})});
}

View suite(Platform::Desktop& desktop) {
    // The setter drops what it is told. The picker stores and announces a new language before it
    // tells its owner, as LanguagePickerTests checks, so for the picker nothing is left to do
    // here.
    const Binding<VexoLanguage> language{VexoLanguage::current(), [](VexoLanguage) {}};
    // Read once, so that the badge and the button beside it show the same version.
    const VexoAppVersion version = VexoAppVersion::current();
    return Group(
        {Row(10, {VexoLanguagePicker(language, {.showTitle = false}), VexoLanguageMenuButton(language)}),
         Row(10, {VexoVersionBadge(version, true),
                  VexoVersionBadgeButton(
                      {.appName = "VexoVM", .version = version, .showFeedbackButton = true, .desktop = desktop})})});
}

// With what the suite's applications publish on this host, where they do.
View suiteWidgets() {
    constexpr qint64 GB = 1'000'000'000;
    auto& bus = VexoSuiteTelemetryBus::shared();
    // One moment is used for all three readings, so that they are judged against the same time and
    // not against three slightly different ones.
    const QDateTime now = QDateTime::currentDateTimeUtc();
    const VexoVirtualMemorySummary summary = bus.readVirtualMemorySummary(now);
    const auto memory = bus.readMemoryStatus(now, 18);
    // Stands in where no progress is published, so that the banner has something to show. Its
    // texts come in English and Turkish because the struct carries both instead of one finished
    // string. GB is decimal here: 2 * GB is 2,000,000,000 bytes.
    const VexoSuiteMemoryOffloadProgress sample{.isRunning = true,
                                                .stepIndex = 3,
                                                .totalSteps = 4,
                                                .fractionCompleted = 0.6,
                                                .phaseTitleEN = "Swapping out",
                                                .phaseTitleTR = "Diske taşınıyor",
                                                .detailEN = "3 apps are frozen",
                                                .detailTR = "3 uygulama donuk",
                                                .allocatedBytes = 2 * GB,
                                                .targetBytes = 4 * GB};
    // Falls back in two cases: without a memory status, and with a status that carries no offload
    // progress. Otherwise the banner shows the real progress of this host.
    const auto progress = memory ? memory->offloadProgress.value_or(sample) : sample;
    // The second banner is filled with constants and doesn't depend on the bus, so the finished,
    // compact form is on the page on any host.
    return Column(14, Leading,
                  {VexoVirtualMemoryHeaderPill(summary, VexoLanguage::current()),
                   VexoSuiteQuickActionsStrip({.currentApp = VexoSuiteApp::vexoVM,
                                               .vmSummary = summary,
                                               .processStatus = bus.readProcessStatus(now, 18)}),
                   VexoVirtualMemoryGaugeCard(summary, {.accentColor = accentCyan, .sourceApp = VexoSuiteApp::vexoVM}),
                   VexoOffloadProgressBanner(progress, {.onCancel = [] {}}),
                   VexoOffloadProgressBanner({.isCompletedSummary = true,
                                              .fractionCompleted = 1,
                                              .phaseTitleEN = "4.00 GB freed",
                                              .phaseTitleTR = "4,00 GB açıldı"},
                                             {.compact = true, .onDismiss = [] {}})});
}

// Has a Component of its own for isOpen, so the sheet's state stays out of State. The button sets
// it, the sheet is bound to it, and close, given to the sheet as onClose, clears it again.
View feedback(Platform::Desktop& desktop) {
    return Component([&desktop](Published<bool>& isOpen) {
        const auto close = [&isOpen] { isOpen = false; };
        return VexoButton(vexoText("Feedback Sheet…", "Geri Bildirim Formu…"), {}, [&isOpen] { isOpen = true; })
            .sheet(isOpen, [&desktop, close] {
                // No baseURL is given, unlike in FeedbackSheetTests, so the sheet's own default
                // applies to a note sent from here.
                return VexoFeedbackSheet({.appName = "VexoVM",
                                          .version = VexoAppVersion::current(),
                                          .onClose = close,
                                          .desktop = desktop})
                    .size(620, 680);
            });
    });
}

} // namespace

// desktop is captured by reference here and in the helpers, so it has to outlive the view. The
// tests therefore declare it before the Screen or window that holds the page.
View gallery(Platform::Desktop& desktop) {
    return Component([&desktop](State& s) {
        // The two columns are filled by hand, so the order in these lists is the order on the
        // page. The "Buttons" card has to stay at the top of the left one: GalleryTests looks at
        // which half of the window its title is in.
        const Views left{
            VexoTitledCard({vexoText("Buttons", "Düğmeler"), "command"}, {buttons()}),
            VexoTitledCard({vexoText("Numbers", "Sayılar"), "gauge.with.needle.fill"}, {numbers(s)}),
            VexoTitledCard({vexoText("Marks and messages", "Simgeler ve iletiler"), "sparkles"}, {marks(s)}),
            VexoTitledCard({vexoText("Badges and notices", "Rozetler ve uyarılar"), "info.circle"},
                           {badgesAndNotices()})};
        const Views right{
            VexoTitledCard({vexoText("Choices", "Seçimler"), "switch.2"}, {choices(s)}),
            VexoTitledCard({vexoText("Texts", "Metinler"), "keyboard"}, {fields(s)}),
            VexoTitledCard({vexoText("Language and version", "Dil ve sürüm"), "globe"},
                           {suite(desktop), feedback(desktop)}),
            VexoTitledCard({.title = vexoText("Forms", "Formlar"),
                            .symbol = "slider.horizontal.3",
                            .subtitle = vexoText("Rows, fields and choices", "Satırlar, alanlar ve seçimler"),
                            .trailing = VexoBadge("6", success)},
                           {forms(s)})};
        // Two columns of at least 400 with 14 between them need 814. A window 1060 wide has room
        // for that, one 480 wide doesn't, and there the right column goes below the left. The
        // suite's widgets stay outside the grid and get the full width.
        const View page = VexoPage(
            {VexoPageHeading({vexoText("Gallery", "Galeri"),
                              vexoText("Every word of the look", "Görünümün her sözcüğü"), "sparkles"}),
             Grid({.minimum = 400, .spacing = 14, .lineSpacing = 14, .align = Top, .spreads = true},
                  {Column(14, left), Column(14, right)}),
             suiteWidgets(),
             VexoEmptyState({vexoText("Nothing more", "Hepsi bu"),
                             vexoText("A list without rows says so.", "Boş liste bunu söyler."), "archivebox.fill"})});
        return ContextMenu(page, machineMenu).background(VexoGroundBackground(VexoProductPalette::deepCobalt));
    });
}

/*
 * Describes the application's menus as lists of elements, each item with a title function, an
 * action and, where needed, a shortcut and a test for being enabled. Titles are functions, so
 * their text is looked up when asked for and not when the menu is built. Machine items call
 * `meant` for the machine at each use. Items that need the studio window call openStudio before
 * their work, while machine actions go through VMConsoleWindowController. The view model is held
 * by reference and must outlive the menus.
 */
#include "VexoVM/Shell/ApplicationMenus.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Font.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/VMConsoleWindowController.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include <QPointer>
#include <QShortcut>
#include <QTextBrowser>

using Item = VexoMenuElement::Item;
using Divider = VexoMenuElement::Divider;

QList<VexoMenuElement> fileMenu(VMStudioViewModel& viewModel, MeantMachine meant, std::function<void()> openStudio) {
    // Wraps an import so that the studio is opened before the operation starts. `pick` is called
    // at the click, not while the menu is built, and is copied into the item together with
    // openStudio because both are used after fileMenu has returned.
    const auto import = [&viewModel, openStudio](std::function<QString()> title, std::function<Operation()> pick) {
        return VexoMenuElement(Item{title, [&viewModel, openStudio, pick] {
                                        openStudio();
                                        viewModel.request(pick());
                                    }});
    };
    return {
        Item{[] { return vexoText("New Virtual Machine…", "Yeni Sanal Makine…"); },
             [&viewModel, openStudio] {
                 openStudio();
                 viewModel.presentCreationWizard();
             },
             Qt::CTRL | Qt::Key_N},
        Divider{},
        Item{[] { return vexoText("Mount ISO Installer…", "ISO Kurulum Diski Tak…"); },
             [&viewModel, meant] {
                 // Asked again although the item is disabled without a machine: the answer can
                 // change between that test and the click, and an empty one must not be
                 // dereferenced.
                 if (const auto id = meant())
                     VMConsoleWindowController::request(viewModel,
                                                        viewModel.action(VMMachineAction::mountISO, *id).run());
             },
             Qt::CTRL | Qt::Key_O, [meant] { return meant().has_value(); }},
        import(
            [] {
                return vexoText("Import Portable Archive (.vexovm.tar.gz)…",
                                "Taşınabilir Arşivi İçe Aktar (.vexovm.tar.gz)…");
            },
            [&viewModel] { return viewModel.disks().pickAndImportPortableArchive(); }),
        import(
            [] {
                return vexoText("Import Encrypted VM Vault (.vexovm.enc)…",
                                "Şifreli VM Kasasını İçe Aktar (.vexovm.enc)…");
            },
            [&viewModel] { return viewModel.disks().pickAndImportEncryptedVaultArchive(); }),
        import(
            [] {
                return vexoText("Import Plugin (.vexovmplugin / plugin.json)…",
                                "Eklentiyi İçe Aktar (.vexovmplugin / plugin.json)…");
            },
            [&viewModel] { return viewModel.plugins().importExternalPluginPanel({}); }),
        import([] { return vexoText("Import YAML Blueprint…", "YAML Şablonunu İçe Aktar…"); },
               [&viewModel] { return viewModel.stackManager().importBlueprintYAML(); }),
        Divider{},
        Item{[] { return vexoText("Sync ~/.ssh/config Aliases", "~/.ssh/config Takma Adlarını Eşitle"); },
             [&viewModel] { VMConsoleWindowController::request(viewModel, viewModel.guests().syncSSHConfig()); }},
    };
}

QList<VexoMenuElement> machineMenu(VMStudioViewModel& viewModel, MeantMachine meant) {
    using enum VMMachineAction::Kind;
    // Both kinds need a machine. With one chosen, `always` keeps the item enabled, while
    // whenAvailable also asks the action whether it can run now.
    enum Offered { whenAvailable, always }; // always: asked at the wrong time, it leads to the console or says why not
    const auto item = [&viewModel, meant](std::function<QString()> title, QKeySequence key, VMMachineAction::Kind kind,
                                          Offered offered) {
        // Shared by the click and the enabled test, so both find the machine in the same way. It
        // is called anew each time, because the chosen machine and its state can change while the
        // menu exists.
        const auto action = [&viewModel, meant, kind]() -> std::optional<VMMachineAction> {
            if (const auto id = meant()) return viewModel.action(kind, *id);
            return {};
        };
        // An item without a title of its own takes the action's, asked for without a machine.
        // Hot-plugging an ISO and the live snapshot use this.
        if (!title) title = [&viewModel, kind] { return viewModel.action(kind, {}).title(); };
        return VexoMenuElement(
            Item{std::move(title),
                 [&viewModel, action] {
                     if (const auto chosen = action()) VMConsoleWindowController::request(viewModel, chosen->run());
                 },
                 key, [action, offered] { return action() && (offered == always || action()->isAvailable()); }});
    };
    return {
        item([] { return vexoText("Start / Resume Selected VM", "Seçili VM'i Başlat / Sürdür"); }, Qt::CTRL | Qt::Key_B,
             start, always),
        item([] { return vexoText("Start Headless (Serial TTY)", "Penceresiz Başlat (Seri TTY)"); },
             Qt::CTRL | Qt::ALT | Qt::Key_H, startHeadless, always),
        item([] { return vexoText("Launch Burner Sandbox Clone", "Tek Kullanımlık Klonu Başlat"); },
             Qt::CTRL | Qt::SHIFT | Qt::Key_B, startBurner, always),
        Divider{},
        item([] { return vexoText("Hibernate (Save RAM State)", "Hazırda Beklet (RAM'i Kaydet)"); },
             Qt::CTRL | Qt::ALT | Qt::Key_Z, hibernate, whenAvailable),
        item(
            [] {
                return vexoText("Install / Mount VexoTools (Guest Tools)…",
                                "VexoTools'u Kur / Tak (Misafir Araçları)…");
            },
            Qt::CTRL | Qt::ALT | Qt::Key_T, installGuestTools, always),
        item([] { return vexoText("Send Files or Folders to VM…", "VM'e Dosya veya Klasör Gönder…"); },
             Qt::CTRL | Qt::SHIFT | Qt::Key_D, sendFiles, always),
        item({}, {}, hotPlugISO, whenAvailable),
        item({}, Qt::CTRL | Qt::SHIFT | Qt::Key_S, liveSnapshot, always),
        item([] { return vexoText("Close / Shut Down VM…", "VM'i Kapat…"); }, {}, close, whenAvailable),
    };
}

QList<VexoMenuElement> navigateMenu(VMStudioViewModel& viewModel, std::function<void()> openStudio) {
    QList<VexoMenuElement> elements{Item{[] { return vexoText("Quick Command Palette…", "Hızlı Komut Paleti…"); },
                                         [&viewModel, openStudio] {
                                             openStudio();
                                             viewModel.isCommandPalettePresented = true;
                                         },
                                         Qt::CTRL | Qt::Key_K},
                                    Divider{}};
    int number = 0;
    for (const auto section : Platform::allCases<VMStudioSection>()) {
        // Skipped before the number is raised, so these two sections leave no gap in the
        // shortcuts.
        if (section == VMStudioSection::mobileCompanion || section == VMStudioSection::settings) continue;
        // The first listed section gets Ctrl+1, the second Ctrl+2. The digits last for nine
        // sections: a tenth would get the key after Qt::Key_9, which is Qt::Key_Colon.
        const auto key = QKeySequence(Qt::CTRL | Qt::Key(Qt::Key_1 + number++));
        elements << Item{[section] { return title(section, VexoLanguage::current()); },
                         [&viewModel, openStudio, section] {
                             openStudio();
                             viewModel.showSection(section);
                         },
                         key};
    }
    return elements;
}

// The page that also lies in the sources.
static void showGuide() {
    // Holds the one guide window. Closing deletes it, which sets the QPointer to null, so the next
    // call builds a new one; while it is open, a call only brings it to the front.
    static QPointer<QTextBrowser> window;
    if (!window) {
        window = new QTextBrowser;
        window->setAttribute(Qt::WA_DeleteOnClose);
        window->setWindowTitle(vexoText("Using VexoVM", "VexoVM'i Kullanma"));
        window->setOpenExternalLinks(true);
        window->setFont(UI::Font{14}.resolved());
        window->document()->setDocumentMargin(24);
        window->setSource(QUrl("qrc:/Using.md"), QTextDocument::MarkdownResource);
        // The window is the shortcuts' parent, so they are deleted with it. Both keys call
        // close(), which also frees the window through WA_DeleteOnClose.
        for (const QKeyCombination key : {QKeyCombination(Qt::Key_Escape), Qt::CTRL | Qt::Key_W})
            new QShortcut(key, window.data(), window.data(), &QWidget::close);
        UI::placeOnScreen(window, {820, 900});
    }
    UI::bringToFront(window);
}

// Takes no view model, since the guide is read from the application's own resources.
QList<VexoMenuElement> helpMenu() {
    return {Item{[] { return vexoText("Using VexoVM", "VexoVM'i Kullanma"); }, showGuide}};
}

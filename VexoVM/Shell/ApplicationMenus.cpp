#include "VexoVM/Shell/ApplicationMenus.h"
#include "VexoKit/Texts/VexoText.h"

using Item = VexoMenuElement::Item;
using Divider = VexoMenuElement::Divider;

QList<VexoMenuElement> fileMenu(VMStudioViewModel& viewModel, std::function<void()> openStudio) {
    // A file of one of the given kinds, which then takes the road of all opened files.
    const auto import = [&viewModel, openStudio](std::function<QString()> title, const QStringList& extensions) {
        return VexoMenuElement(Item{title, [&viewModel, openStudio, title, extensions] {
                                        openStudio();
                                        Platform::spawn(viewModel.chooseAndOpenFiles(title(), extensions));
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
             [&viewModel] {
                 if (const auto machine = viewModel.selectedMachine())
                     Platform::spawn(viewModel.pickISOForMachine(machine->id));
             },
             Qt::CTRL | Qt::Key_O, [&viewModel] { return viewModel.selectedMachine().has_value(); }},
        import(
            [] {
                return vexoText("Import Portable Archive (.vexovm.tar.gz)…",
                                "Taşınabilir Arşivi İçe Aktar (.vexovm.tar.gz)…");
            },
            {QStringLiteral("vexovm.tar.gz"), QStringLiteral("tar.gz"), QStringLiteral("tgz")}),
        import(
            [] {
                return vexoText("Import Encrypted VM Vault (.vexovm.enc)…",
                                "Şifreli VM Kasasını İçe Aktar (.vexovm.enc)…");
            },
            {QStringLiteral("vexovm.enc")}),
        import(
            [] {
                return vexoText("Import Plugin (.vexovmplugin / plugin.json)…",
                                "Eklentiyi İçe Aktar (.vexovmplugin / plugin.json)…");
            },
            {QStringLiteral("vexovmplugin"), QStringLiteral("json")}),
        import([] { return vexoText("Import YAML Blueprint…", "YAML Şablonunu İçe Aktar…"); },
               {QStringLiteral("yaml"), QStringLiteral("yml")}),
        Divider{},
        Item{[] { return vexoText("Sync ~/.ssh/config Aliases", "~/.ssh/config Takma Adlarını Eşitle"); },
             [&viewModel] { viewModel.handleURLCommand({.action = VMURLCommand::Action::syncSSHConfig}); }},
    };
}

QList<VexoMenuElement> machineMenu(VMStudioViewModel& viewModel) {
    using States = QList<VMRunState>;
    // An item for the selected machine, while it is in one of the states (none: in whichever).
    const auto item = [&viewModel](std::function<QString()> title, QKeySequence key, const States& states,
                                   std::function<void(const VMMachineSpec&)> act) {
        return VexoMenuElement(Item{std::move(title),
                                    [&viewModel, act] {
                                        if (const auto machine = viewModel.selectedMachine()) act(*machine);
                                    },
                                    key,
                                    [&viewModel, states] {
                                        const auto machine = viewModel.selectedMachine();
                                        return machine && (states.isEmpty() ||
                                                           states.contains(viewModel.status(machine->id).state));
                                    }});
    };
    const States any, running{VMRunState::running}, up{VMRunState::running, VMRunState::paused};
    const auto start = [&viewModel](bool burner, std::optional<bool> headless) {
        return [&viewModel, burner, headless](const VMMachineSpec& machine) {
            Platform::spawn(viewModel.startMachine(machine.id, {.burner = burner, .headless = headless}));
        };
    };
    const auto guestTools = [&viewModel](VMURLCommand::Action action) {
        return [&viewModel, action](const VMMachineSpec& machine) {
            viewModel.handleURLCommand({.action = action, .nameOrID = machine.id.toString(QUuid::WithoutBraces)});
        };
    };
    return {
        item([] { return vexoText("Start / Resume Selected VM", "Seçili VM'i Başlat / Sürdür"); }, Qt::CTRL | Qt::Key_B,
             any, start(false, {})),
        item([] { return vexoText("Start Headless (Serial TTY)", "Penceresiz Başlat (Seri TTY)"); },
             Qt::CTRL | Qt::ALT | Qt::Key_H, any, start(false, true)),
        item([] { return vexoText("Launch Burner Sandbox Clone", "Tek Kullanımlık Klonu Başlat"); },
             Qt::CTRL | Qt::SHIFT | Qt::Key_B, any, start(true, {})),
        Divider{},
        item([] { return vexoText("Hibernate (Save RAM State)", "Hazırda Beklet (RAM'i Kaydet)"); },
             Qt::CTRL | Qt::ALT | Qt::Key_Z, up,
             [&viewModel](const auto& machine) { Platform::spawn(viewModel.hibernateMachine(machine.id)); }),
        item(
            [] {
                return vexoText("Install / Mount VexoTools (Guest Tools)…",
                                "VexoTools'u Kur / Tak (Misafir Araçları)…");
            },
            Qt::CTRL | Qt::ALT | Qt::Key_T, any, guestTools(VMURLCommand::Action::installGuestTools)),
        item([] { return vexoText("Send Files or Folders to VM…", "VM'e Dosya veya Klasör Gönder…"); },
             Qt::CTRL | Qt::SHIFT | Qt::Key_D, any, guestTools(VMURLCommand::Action::dropFile)),
        item([] { return vexoText("Hot-Plug USB ISO…", "Çalışırken USB ISO Tak…"); }, {}, running,
             [&viewModel](const auto& machine) { Platform::spawn(viewModel.hotPlugISOPanel(machine.id)); }),
        item([] { return vexoText("Capture Live RAM + APFS Snapshot", "Canlı RAM + APFS Anlık Görüntüsü Al"); },
             Qt::CTRL | Qt::SHIFT | Qt::Key_S, any,
             [&viewModel](const auto& machine) {
                 const QString name = QStringLiteral("Snapshot %1").arg(machine.snapshots.size() + 1);
                 Platform::spawn(viewModel.captureLiveRAMAndDiskSnapshot(machine.id, name));
             }),
        item([] { return vexoText("Close / Shut Down VM…", "VM'i Kapat…"); }, {}, up,
             [&viewModel](const auto& machine) { Platform::spawn(viewModel.requestInteractiveClose(machine.id)); }),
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
        if (section == VMStudioSection::mobileCompanion || section == VMStudioSection::settings) continue;
        const auto key = QKeySequence(Qt::CTRL | Qt::Key(Qt::Key_1 + number++));
        elements << Item{[section] { return title(section, VexoLanguage::current()); },
                         [&viewModel, openStudio, section] {
                             openStudio();
                             viewModel.selectedSection = section;
                             if (section == VMStudioSection::hostHardware) viewModel.refreshHostCapabilities();
                         },
                         key};
    }
    return elements;
}

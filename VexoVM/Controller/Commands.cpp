// Links, files and the suite's commands, which become operations here.
#include "VexoVM/Controller/Studio.h"

std::optional<VMMachineSpec> VMStudioViewModel::findMachine(const QString& nameOrID) const {
    if (const QUuid id = QUuid::fromString(nameOrID); !id.isNull()) return machine(id);
    for (const auto& machine : *machines)
        if (machine.name.compare(nameOrID, Qt::CaseInsensitive) == 0) return machine;
    for (const auto& machine : *machines)
        if (machine.name.contains(nameOrID, Qt::CaseInsensitive)) return machine;
    return {};
}

void VMStudioViewModel::handleURLCommand(const VMURLCommand& command) {
    using enum VMURLCommand::Action;
    const auto machine = command.nameOrID.isEmpty() ? std::nullopt : findMachine(command.nameOrID);
    const QUuid id = machine ? machine->id : QUuid();
    const auto select = [&] { selectedMachineID = id; };

    switch (command.action) {
    case open: selectedSection = VMStudioSection::machines; return;
    case openTemplates: selectedSection = VMStudioSection::templates; return;
    case openHostInspector:
        selectedSection = VMStudioSection::hostHardware;
        refreshHostCapabilities();
        return;
    case openPlugins: selectedSection = VMStudioSection::plugins; return;
    case importImage: openFiles({command.path}); return;
    case installPlugin:
    case startPlugin:
    case stopPlugin: m->notAvailableYet("plug-ins", "eklentiler"); return;
    case syncSSHConfig: m->notAvailableYet("SSH configuration", "SSH yapılandırması"); return;
    case bootStack: m->notAvailableYet("starting stacks", "yığınları başlatma"); return;
    case pullOCI: m->notAvailableYet("image downloads", "imaj indirme"); return;
    case torAction: m->notAvailableYet("Tor", "Tor"); return;
    default: break;
    }

    if (!machine) return; // what is meant for a machine that isn't there does nothing
    switch (command.action) {
    case start:
    case startHeadless:
    case launchBurner: {
        select();
        StartOptions options;
        options.burner = command.action == launchBurner;
        if (command.action == startHeadless) options.headless = true;
        Platform::spawn(startMachine(id, options));
        return;
    }
    case hibernate:
        select();
        Platform::spawn(hibernateMachine(id));
        return;
    case stop: Platform::spawn(gracefulShutdown(id)); return;
    case createSnapshot:
        Platform::spawn(this->createSnapshot(id, command.label.value_or(QStringLiteral("Quick Snapshot")), {}));
        return;
    case compactDisk:
        select();
        selectedSection = VMStudioSection::machines;
        compactPrimaryDisk(id);
        return;
    case renameMachine:
        select();
        selectedSection = VMStudioSection::machines;
        this->renameMachine(id, command.newName.value_or(QString()));
        return;
    case branchSnapshot: m->notAvailableYet("branches of snapshots", "anlık görüntü dalları"); return;
    case optimizeMachine: m->notAvailableYet("automatic optimisation", "otomatik optimizasyon"); return;
    case dropFile:
    case installGuestTools: m->notAvailableYet("guest tools", "misafir araçları"); return;
    default: Q_UNREACHABLE();
    }
}

void VMStudioViewModel::handleSuiteCommand(const VexoSuiteCommandEnvelope& command) {
    if (command.kind == VexoSuiteCommandKind::vmRefresh) return refreshHostCapabilities();
    const bool isSnapshot =
        command.kind == VexoSuiteCommandKind::vmCreateSnapshot; // its payload is the snapshot's name
    const auto name = command.targetName || isSnapshot ? command.targetName : command.payload;
    const auto machine = name ? findMachine(*name) : std::nullopt;
    if (!machine) return;
    StartOptions options;
    switch (command.kind) {
    case VexoSuiteCommandKind::vmLaunchBurner: options.burner = true; [[fallthrough]];
    case VexoSuiteCommandKind::vmStartMachine: Platform::spawn(startMachine(machine->id, options)); return;
    case VexoSuiteCommandKind::vmStopMachine: Platform::spawn(gracefulShutdown(machine->id)); return;
    case VexoSuiteCommandKind::vmCreateSnapshot:
        Platform::spawn(createSnapshot(machine->id, command.payload.value_or(QStringLiteral("Suite Snapshot")), {}));
        return;
    default: return;
    }
}

namespace {
enum class OpenedFile { none, plugin, vault, archive, blueprint, image };
}

static OpenedFile kindOf(const QString& path) {
    static const QStringList images{"iso", "img", "dmg", "ipsw", "qcow2", "vhdx", "vmdk", "vdi", "raw"};
    const QString name = QFileInfo(path).fileName().toLower();
    const auto ends = [&](const char* ending) { return name.endsWith(QLatin1StringView(ending)); };
    if (ends(".vexovmplugin") || name == QStringLiteral("plugin.json")) return OpenedFile::plugin;
    if (ends(".vexovm.enc")) return OpenedFile::vault;
    if (ends(".tar.gz") || ends(".tgz")) return OpenedFile::archive;
    if (ends(".yaml") || ends(".yml")) return OpenedFile::blueprint;
    return images.contains(QFileInfo(name).suffix()) ? OpenedFile::image : OpenedFile::none;
}

bool VMStudioViewModel::canOpen(const QString& path) { return kindOf(path) != OpenedFile::none; }

void VMStudioViewModel::openFiles(const QStringList& paths) {
    for (const QString& path : paths) switch (kindOf(path)) {
        case OpenedFile::none: break;
        case OpenedFile::plugin: m->notAvailableYet("plug-ins", "eklentiler"); break;
        case OpenedFile::vault: Platform::spawn(importEncryptedVaultArchive(path)); break;
        case OpenedFile::archive: Platform::spawn(importPortableArchive(path)); break;
        case OpenedFile::blueprint: m->notAvailableYet("blueprints", "şablon dosyaları"); break;
        case OpenedFile::image: presentCreationWizard({}, path); break;
        }
}

QCoro::Task<> VMStudioViewModel::chooseAndOpenFiles(QString title, QStringList extensions) {
    const auto alive = m->lifetime.token();
    Platform::OpenPanel panel{.title = title, .extensions = extensions};
    const QStringList chosen = co_await desktop.chooseFiles(panel);
    if (alive) openFiles(chosen);
}

QCoro::Task<> VMStudioViewModel::openLocalGatewayOrGuide(QUuid id, std::optional<quint16> guestPort) {
    return m->notAvailableYetTask("the local web gateway", "yerel web ağ geçidi");
}

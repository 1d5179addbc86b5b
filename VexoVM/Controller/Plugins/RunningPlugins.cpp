// Everything that runs a plug-in's commands, and the trust that it takes.
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/MaskSecrets.h"
#include "VexoVMCore/Guests/SSHCommand.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include <QFileInfo>

auto VMStudioPlugins::beUnderWay(const QString& key) {
    if (m_underWay.contains(key)) throw Declined(vexoText("That is under way already.", "Bu işlem zaten sürüyor."));
    m_underWay.insert(key);
    return atExit([this, key] { m_underWay.remove(key); });
}

// Whole, on a small screen, and without characters that hide or reorder what stands around them.
static bool fitsAnAlert(const QString& commands) {
    constexpr qsizetype rowLength = 45, mostRows = 22;
    static const QRegularExpression unseen(R"([^\P{C}\n\t]|[\p{Zl}\p{Zp}])");
    qsizetype rows = 0;
    for (const QString& line : commands.split(u'\n')) rows += 1 + line.size() / rowLength;
    return rows <= mostRows && !commands.contains(unseen);
}

QCoro::Task<VMInstalledPlugin> VMStudioPlugins::allowedToRun(QString id, Asker by) {
    reloadInstalledPlugins();
    VMInstalledPlugin plugin = require(id);
    const QString name = plugin.manifest.name;
    const auto ask = [&](const QString& message, const QString& information, const QString& yes) {
        return studio.ask(
            {.message = message,
             .information = information,
             .style = Platform::Alert::Style::warning,
             .buttons = {{.title = yes}, {.title = vexoText("Cancel", "Vazgeç"), .cancels = true, .isDefault = true}}},
            {.by = by});
    };
    if (!plugin.state.isEnabled) {
        const auto answer = co_await ask(vexoText("The plugin '{0}' is disabled.", "'{0}' eklentisi kapalı.", {name}),
                                         {}, vexoText("Enable", "Etkinleştir"));
        if (answer.button != 0) throw Declined();
        co_await setEnabled(id, true);
    }
    if (!plugin.isTrusted()) {
        const QString commands = plugin.manifest.commandsText();
        if (!fitsAnAlert(commands))
            throw Platform::Error(
                vexoText("'{0}' is not trusted yet. Read its commands in the editor, and save it there.",
                         "'{0}' henüz güvenilir değil. Komutlarını düzenleyicide okuyup orada kaydedin.", {name}));
        const auto answer = co_await ask(
            vexoText("The plugin '{0}' is not trusted yet.", "'{0}' eklentisine henüz güvenilmiyor.", {name}),
            vexoText("It can run these commands with your rights.",
                     "Şu komutları sizin yetkilerinizle çalıştırabilir.") +
                "\n\n" + commands,
            vexoText("Trust and Run", "Güven ve Çalıştır"));
        if (answer.button != 0) throw Declined();
        // Of what was shown, whatever the folder holds by now; and that is what runs.
        updateState(id, [&](VMInstalledPluginState& state) { state.trustedDigest = plugin.manifest.digest(); });
    }
    co_return plugin;
}

QCoro::Task<VMStudioPlugins::Filling> VMStudioPlugins::fillingFor(VMInstalledPlugin plugin, QStringList names,
                                                                  std::optional<QUuid> vmID) {
    Filling filling;
    for (VMPluginConfigField field : plugin.manifest.configFields) {
        const bool isSecret = field.kind == VMPluginConfigField::Kind::secret;
        if (!names.contains("config." + field.key)) {
            field.isGenerated = false; // only to mask it: a status may print what an earlier action was given
            if (isSecret) filling.secrets << (co_await secretOf(plugin.manifest.id, field)).text;
            continue;
        }
        QString value = plugin.state.configValues.value(field.key, field.defaultValue);
        if (isSecret) value = (co_await secretOf(plugin.manifest.id, field)).text;
        if (value.isEmpty() && field.kind != VMPluginConfigField::Kind::text) {
            const QString label = field.label();
            throw Platform::Error(vexoText("Set '{0}' first.", "Önce '{0}' ayarını girin.", {label}));
        }
        filling.values.insert("config." + field.key, value);
        if (isSecret) filling.secrets << value;
        if (field.kind == VMPluginConfigField::Kind::file) filling.filePaths.insert("config." + field.key, value);
    }
    if (names.size() == filling.values.size()) co_return filling;

    if (!vmID) throw Platform::Error(vexoText("This plugin needs a machine.", "Bu eklenti bir makine gerektirir."));
    const VMMachineSpec machine = studio.requireMachine(*vmID);
    const auto address = studio.status(*vmID).guestIPAddress;
    if (!address && names.contains("vm.ip"))
        throw Platform::Error(vexoText("'{0}' has no address yet.", "'{0}' henüz adres almadı.", {machine.name}));
    const auto hostAddress = MachineNetwork::hostAddress(machine);
    if (!hostAddress && names.contains("vm.hostIP"))
        throw Platform::Error(vexoText("'{0}' has no network that leads to this computer.",
                                       "'{0}' makinesinin bu bilgisayara ulaşan bir ağı yok.", {machine.name}));
    filling.values.insert({{"vm.name", machine.name},
                           {"vm.hostIP", hostAddress.value_or(QString())},
                           {"vm.ip", address.value_or(QString())},
                           {"vm.sshUser", machine.sshUsername},
                           {"vm.bundlePath", machine.bundlePath}});
    if (names.contains("vm.sshHost") || names.contains("vm.sshPort") || names.contains("vm.login")) {
        co_await studio.guests().answersWithin(*vmID, std::chrono::seconds(180));
        const auto endpoint = co_await studio.guests().reachSSH(*vmID);
        filling.values.insert({{"vm.sshHost", endpoint.host}, {"vm.sshPort", QString::number(endpoint.port)}});
        if (names.contains("vm.login")) {
            const SSHCommand::Login login{VMGuestSSHExecEngine::validateSSHTarget(endpoint.host, machine.sshUsername),
                                          endpoint.port};
            const QStringList words = co_await Platform::inBackground(SSHCommand::forwarding, login);
            filling.values.insert("vm.login", words.join(u'\n'));
        }
    }
    co_return filling;
}

// ------------------------------------------------------------------------------------------------ on the host
Operation VMStudioPlugins::startHostPluginDaemon(QString id, std::optional<QUuid> targetVM, Asker by) {
    const VMInstalledPlugin plugin = co_await allowedToRun(id, by);
    const auto starting = beUnderWay(plugin.manifest.id);
    const QString name = plugin.manifest.name;
    if (!plugin.manifest.hostCommand)
        throw Platform::Error(vexoText("'{0}' runs in guests: it has no host daemon.",
                                       "'{0}' misafirlerde çalışır: ana makine servisi yok.", {name}));
    VMPluginHostCommand command = *plugin.manifest.hostCommand;
    if (!command.program.contains(u'/')) {
        const auto tool = VexoBinaryLocator::locate(command.program);
        if (!tool) {
            const QString missing =
                vexoText("'{0}' needs the program {1}, which is not installed.",
                         "'{0}', kurulu olmayan {1} programını gerektirir.", {name, command.program});
            co_await studio.ask({.message = missing, .buttons = {{vexoText("OK", "Tamam")}}}, {.by = by});
            throw Platform::Error(missing);
        }
        command.program = *tool;
    }
    const Filling filling = co_await fillingFor(plugin, VMPluginPlaceholders::namesIn(command), targetVM);
    const auto safe = co_await VMPluginManagerEngine::SafeCommand::of(
        VMPluginPlaceholders::filled(command, filling.values), filling.values.value("vm.login").split(u'\n'));
    const bool isOurs = pluginRuntimeStatuses.value(plugin.manifest.id).isRunning;
    QList<quint16> ports;
    for (const VMPluginPortSpec& port : plugin.manifest.portForwards)
        if (!port.guestPort) ports << port.hostPort;
    for (const quint16 port : ports) // its maker may have set it up as a service
        if (!isOurs && co_await Platform::inBackground(VMPluginManagerEngine::isPortOnline, port))
            throw Declined(vexoText("Port {0} answers already: '{1}' seems to be running.",
                                    "{0} portu zaten yanıt veriyor: '{1}' çalışıyor görünüyor.", {port, name}));
    if (studio.work().quitting().stop_requested() || !require(id).state.isEnabled) throw Declined();
    co_await pluginEngine.startHostDaemon(plugin.manifest.id, safe, filling.secrets, ports);
    Platform::spawn(probeWhileItComesUp());
    if (!pluginRuntimeStatuses.value(plugin.manifest.id).isRunning)
        co_return {vexoText("'{0}' ran and has ended.", "'{0}' çalıştı ve sona erdi.", {name})};
    if (targetVM) m_startedFor.insert(plugin.manifest.id, *targetVM);
    co_return {vexoText("Started '{0}'.", "'{0}' başlatıldı.", {name})};
}

Operation VMStudioPlugins::stopHostPluginDaemon(QString id) {
    const VMPluginManifest manifest = require(id).manifest;
    if (!co_await pluginEngine.stopHostDaemon(manifest.id))
        throw Declined(vexoText("'{0}' is not running.", "'{0}' çalışmıyor.", {manifest.name}));
    refreshPluginPortHealth();
    co_return {vexoText("Stopped plugin host daemon.", "Eklentinin ana makine servisi durduruldu.")};
}

Operation VMStudioPlugins::autoStart(QString id, QUuid vmID) {
    if (const VMInstalledPlugin plugin = require(id); !plugin.isTrusted()) {
        const QString name = plugin.manifest.name, machine = studio.requireMachine(vmID).name;
        throw Platform::Error(vexoText("'{0}' didn't start with '{1}': it is not trusted yet.",
                                       "'{0}', '{1}' ile başlamadı: henüz güvenilir değil.", {name, machine}));
    }
    const Outcome outcome = co_await startHostPluginDaemon(id, vmID, Asker::launch);
    if (!facts(studio.status(vmID).state).isActive) stopAutoStartPluginsForVM(vmID); // it has ended meanwhile
    co_return outcome;
}

QStringList VMStudioPlugins::runningWith(const QUuid& vmID) const {
    QStringList ids = m_startedFor.keys(vmID);
    ids.removeIf([&](const QString& id) {
        const VMInstalledPluginState state = find(id).value_or(VMInstalledPlugin()).state;
        return !state.autoStart || !state.attachedVMIDs.contains(vmID);
    });
    return ids;
}

void VMStudioPlugins::startAutoStartPluginsForVM(const QUuid& vmID) {
    for (const VMInstalledPlugin& plugin : QList(*installedPlugins))
        if (plugin.state.isEnabled && plugin.state.autoStart && plugin.state.attachedVMIDs.contains(vmID) &&
            plugin.manifest.hostCommand && !isStarting(plugin.manifest.id) &&
            !pluginRuntimeStatuses.value(plugin.manifest.id).isRunning)
            Platform::spawn(studio.announced(autoStart(plugin.manifest.id, vmID)));
}

void VMStudioPlugins::stopAutoStartPluginsForVM(const QUuid& vmID) {
    // Another of its machines may still be up.
    const auto handOver = [](VMStudioPlugins& plugins, QString id, QUuid gone) -> QCoro::Task<> {
        co_await plugins.pluginEngine.stopHostDaemon(id);
        const VMInstalledPluginState state = plugins.find(id).value_or(VMInstalledPlugin()).state;
        for (const QUuid& other : state.attachedVMIDs)
            if (other != gone && state.isEnabled && state.autoStart && plugins.studio.status(other).guestIPAddress)
                co_return co_await plugins.studio.announced(plugins.autoStart(id, other));
    };
    for (const QString& id : runningWith(vmID)) Platform::spawn(handOver(*this, id, vmID));
}

// A boot like any other. What was connected to the guest has ended with it, or waits for an answer that never comes;
// what needs no guest runs on.
QCoro::Task<> VMStudioPlugins::guestWasReset(QUuid vmID) {
    static const QSet<QString> connections{"vm.ip", "vm.sshHost", "vm.sshPort", "vm.login"};
    for (const QString& id : runningWith(vmID)) {
        const auto command = find(id).value_or(VMInstalledPlugin()).manifest.hostCommand; // it may be edited away
        const QStringList names = VMPluginPlaceholders::namesIn(command.value_or(VMPluginHostCommand()));
        if (connections.intersects(QSet(names.begin(), names.end()))) co_await pluginEngine.stopHostDaemon(id);
    }
    if (studio.status(vmID).guestIPAddress) startAutoStartPluginsForVM(vmID);
}

std::optional<QString> VMStudioPlugins::webUI(const VMInstalledPlugin& plugin) const {
    QUrl page(plugin.manifest.webUIURL.value_or(QString()));
    if (!page.isValid()) return plugin.manifest.webUIURL; // it may have placeholders
    // In the machine that runs, if one does, and at the port that it got.
    QList<QUuid> machines = plugin.state.attachedVMIDs;
    std::ranges::stable_partition(machines, [&](const QUuid& vmID) { return studio.status(vmID).isLive(); });
    for (const VMPluginPortSpec& port : plugin.manifest.forwardedPorts())
        if (port.hostPort == page.port() && !machines.isEmpty())
            for (const VMPortForwardRule& rule : forwardsTo(plugin, machines.first()))
                if (rule.guestPort == port.guestPort) page.setPort(rule.hostPort);
    return page.toString();
}

Operation VMStudioPlugins::openWebUI(QString id) {
    const auto address = webUI(require(id));
    if (!address) throw Declined();
    const QUrl page(*address, QUrl::StrictMode);
    if (page.host().isEmpty() || (page.scheme() != "http" && page.scheme() != "https"))
        throw Platform::Error(vexoText("{0} is no web address.", "{0} bir web adresi değil.", {*address}));
    if (!studio.desktop.open(page))
        throw Platform::Error(
            vexoText("No program opens {0}.", "{0} adresini açan bir program yok.", {page.toString()}));
    co_return {};
}

// ------------------------------------------------------------------------------------------------ in a guest
static VMPluginPlaceholders::FileContents readFilesForGuest(const VMPluginPlaceholders::Values& paths) {
    VMPluginPlaceholders::FileContents files;
    constexpr qint64 largest = 1 << 20;
    for (const auto& [name, path] : paths.asKeyValueRange()) {
        const QByteArray bytes = Platform::GuestGround::openFile(path)->read(largest + 1);
        if (bytes.size() > largest)
            throw Platform::Files::Error(path, vexoText("A file of at most 1 MiB is expected here.",
                                                        "Burada en çok 1 MiB'lik bir dosya bekleniyor."));
        files.insert(name, bytes);
    }
    return files;
}

static QString guestActionKey(const QString& id, const VMPluginGuestAction& action, const QUuid& vmID) {
    return id + vmID.toString() + action.titleEN;
}

bool VMStudioPlugins::isUnderWay(const QString& id, const VMPluginGuestAction& action, const QUuid& vmID) const {
    return m_underWay.contains(guestActionKey(id, action, vmID));
}

// Publishes the last whole line of what comes in pieces, on another thread.
std::function<void(const QString&)> VMStudioPlugins::followingOutput(const QString& key, const QStringList& secrets) {
    return [this, alive = lifetime(), key, secrets, heard = std::make_shared<QString>()](const QString& text) {
        static const QRegularExpression lineEnd("[\r\n]+"); // apt draws its progress with returns
        *heard = (*heard + text).right(1 << 14);
        const QStringList lines = maskSecrets(*heard, secrets).split(lineEnd);
        const QString line = Platform::lastWords(lines.value(lines.size() - 2));
        Platform::onMainThread([this, alive, key, line] {
            if (alive && !line.isEmpty() && m_latestLines.contains(key)) m_latestLines.set(key, line);
        });
    };
}

Operation VMStudioPlugins::runGuestAction(QString id, VMPluginGuestAction action, QUuid vmID) {
    const auto running = beUnderWay(guestActionKey(id, action, vmID));
    const VMInstalledPlugin plugin = co_await allowedToRun(id, Asker::person);
    if (!plugin.manifest.guestActions.contains(action)) throw Declined(); // its manifest has changed since it was shown
    const Filling filling =
        co_await fillingFor(plugin, VMPluginPlaceholders::namesIn(action.commands.join(u'\n')), vmID);
    const auto files = co_await Platform::inBackground(readFilesForGuest, filling.filePaths);
    const VMMachineSpec machine = studio.requireMachine(vmID);
    const QString shell = action.asRoot ? "sudo -n sh -s" : "sh -s";
    const auto probe = atExit([this] { refreshPluginPortHealth(); });
    const QString latest = plugin.manifest.id + vmID.toString();
    m_latestLines.set(latest, {});
    const auto heard = atExit([this, latest] { m_latestLines.remove(latest); });
    const QString title =
        plugin.manifest.name + " · " + pluginText(action.titleEN, action.titleTR) + " · " + machine.name;
    QByteArray script;
    try {
        script = VMPluginPlaceholders::script(action, filling.values, files);
    } catch (const Platform::Error& error) {
        throw Platform::Error(title + ": " + error.text()); // for whoever mends it in the editor
    }
    co_await studio.guests().runToSuccess(vmID,
                                          {.text = shell + " # " + plugin.manifest.id,
                                           .input = script,
                                           .secretsToMask = filling.secrets,
                                           .patience = std::chrono::seconds(180),
                                           .onOutput = followingOutput(latest, filling.secrets)},
                                          title);
    co_return {title + vexoText(": done.", ": tamamlandı.")};
}

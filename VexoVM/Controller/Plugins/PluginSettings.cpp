// What a person decides about a plug-in: whether it runs, on which machines, and with which values.
#include "Platform/Security/Random.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include <QTcpServer>

Operation VMStudioPlugins::setEnabled(QString id, bool enabled) {
    updateState(id, [&](VMInstalledPluginState& state) { state.isEnabled = enabled; });
    const VMInstalledPlugin plugin = require(id);
    for (const QUuid& vmID : plugin.state.attachedVMIDs)
        studio.updateMachine(vmID, [&](VMMachineSpec& machine) {
            for (VMPortForwardRule& rule : machine.portForwards)
                if (plugin.state.portForwardRuleIDs.contains(rule.id)) rule.enabled = enabled;
        });
    if (!enabled) co_await pluginEngine.stopHostDaemon(plugin.manifest.id);
    co_return {};
}

Operation VMStudioPlugins::setAutoStart(QString id, bool autoStart) {
    updateState(id, [&](VMInstalledPluginState& state) { state.autoStart = autoStart; });
    co_return {};
}

// ------------------------------------------------------------------------------------------------ machines
QList<VMPortForwardRule> VMStudioPlugins::forwardsTo(const VMInstalledPlugin& plugin, const QUuid& vmID) const {
    const auto machine = studio.machine(vmID);
    QList<VMPortForwardRule> rules = machine ? machine->portForwards : QList<VMPortForwardRule>();
    rules.removeIf([&](const auto& rule) { return !plugin.state.portForwardRuleIDs.contains(rule.id); });
    return rules;
}

// The port that the manifest names, or the next one that nobody has: a service can run in several machines.
static quint16 freeHostPort(quint16 wanted, QSet<quint16> taken, const QSet<quint16>& stillClosing) {
    const int last = qMin(wanted + 200, 65535);
    for (int port = wanted; port <= last; ++port)
        if (!taken.contains(port) &&
            (stillClosing.contains(port) || QTcpServer().listen(QHostAddress::LocalHost, quint16(port))))
            return quint16(port);
    throw Platform::Error(vexoText("Port {0} of this computer is taken, and so are those after it.",
                                   "Bu bilgisayarın {0} portu ve sonrakiler kullanımda.", {wanted}));
}

void VMStudioPlugins::addMachine(const VMInstalledPlugin& plugin, const QUuid& vmID,
                                 const QSet<quint16>& stillClosing) {
    QSet<quint16> taken;
    for (const VMMachineSpec& machine : *studio.machines)
        for (const VMPortForwardRule& rule : machine.portForwards) taken << rule.hostPort;
    QList<VMPortForwardRule> rules;
    for (const VMPluginPortSpec& port : plugin.manifest.forwardedPorts()) {
        const quint16 hostPort = freeHostPort(port.hostPort, taken, stillClosing);
        taken << hostPort;
        rules.append({.id = QUuid::createUuid(),
                      .label = port.label.isEmpty() ? plugin.manifest.name : port.label,
                      .hostPort = hostPort,
                      .guestPort = port.guestPort,
                      .enabled = plugin.state.isEnabled});
    }
    updateState(plugin.manifest.id, [&](VMInstalledPluginState& state) {
        state.attachedVMIDs << vmID;
        state.forwardedPorts = plugin.manifest.forwardedPorts();
        for (const VMPortForwardRule& rule : rules) state.portForwardRuleIDs << rule.id;
    });
    studio.updateMachine(vmID, [&](VMMachineSpec& machine) { machine.portForwards << rules; });
}

void VMStudioPlugins::dropMachine(const VMInstalledPlugin& plugin, const QUuid& vmID) {
    const QList<VMPortForwardRule> own = forwardsTo(plugin, vmID);
    updateState(plugin.manifest.id, [&](VMInstalledPluginState& state) {
        state.attachedVMIDs.removeAll(vmID);
        for (const VMPortForwardRule& rule : own) state.portForwardRuleIDs.removeAll(rule.id);
    });
    for (const VMPortForwardRule& rule : own) studio.removePortForward(rule.id, vmID);
}

Operation VMStudioPlugins::renewForwards(VMInstalledPlugin plugin, QUuid vmID) {
    const QString name = plugin.manifest.name, machineName = studio.requireMachine(vmID).name;
    QSet<quint16> stillClosing;
    for (const VMPortForwardRule& rule : forwardsTo(plugin, vmID)) stillClosing << rule.hostPort;
    dropMachine(plugin, vmID);
    try {
        addMachine(plugin, vmID, stillClosing);
    } catch (const Platform::Error& error) {
        throw Platform::Error(vexoText("'{0}' has new ports and was detached from '{1}'. ",
                                       "'{0}' portları değişti ve '{1}' makinesinden ayrıldı. ", {name, machineName}) +
                              error.text());
    }
    co_return {};
}

void VMStudioPlugins::followManifests() {
    try {
        pluginEngine.followCatalog();
    } catch (const Platform::Error& error) {
        studio.warn(error.text());
    }
    reloadInstalledPlugins();
    for (const VMInstalledPlugin& plugin : QList(*installedPlugins))
        if (plugin.state.forwardedPorts != plugin.manifest.forwardedPorts())
            for (const QUuid& vmID : plugin.state.attachedVMIDs)
                if (studio.machine(vmID)) Platform::spawn(studio.announced(renewForwards(plugin, vmID)));
}

Operation VMStudioPlugins::attach(QString id, QUuid vmID) {
    const VMInstalledPlugin plugin = require(id);
    const QString name = plugin.manifest.name, machineName = studio.requireMachine(vmID).name;
    if (plugin.state.attachedVMIDs.contains(vmID)) throw Declined();
    addMachine(plugin, vmID);
    co_await studio.work().stored();
    refreshPluginPortHealth();
    QStringList addresses;
    for (const VMPortForwardRule& rule : forwardsTo(require(id), vmID))
        addresses << "127.0.0.1:" + QString::number(rule.hostPort);
    co_return {addresses.isEmpty()
                   ? vexoText("Attached '{0}' to '{1}'.", "'{0}', '{1}' makinesine bağlandı.", {name, machineName})
                   : vexoText("Attached '{0}' to '{1}' ({2}).", "'{0}', '{1}' makinesine bağlandı ({2}).",
                              {name, machineName, addresses.join(", ")})};
}

Operation VMStudioPlugins::detach(QString id, QUuid vmID) {
    const VMInstalledPlugin plugin = require(id);
    const bool isOver = runningWith(vmID).contains(plugin.manifest.id);
    dropMachine(plugin, vmID);
    if (isOver) co_await pluginEngine.stopHostDaemon(plugin.manifest.id);
    refreshPluginPortHealth();
    co_return {};
}

// ------------------------------------------------------------------------------------------------ values
static QString pluginKeyringService(const QString& id) { return "com.pellandon.vexovm.plugin." + id; }

Operation VMStudioPlugins::configure(QString id, VMPluginConfigField field, QString value) {
    const VMInstalledPlugin plugin = require(id);
    const QString service = pluginKeyringService(plugin.manifest.id);
    if (field.kind != VMPluginConfigField::Kind::secret) {
        if (const auto& command = plugin.manifest.hostCommand;
            command && VMPluginPlaceholders::namesIn(*command).contains("config." + field.key))
            co_await VMPluginManagerEngine::SafeCommand::of({.program = value});
        updateState(id, [&](VMInstalledPluginState& state) { state.configValues[field.key] = value; });
        co_return {};
    }
    co_await Platform::inBackground(VexoKeychainStore::save, value, service, field.key);
    co_return {vexoText("Saved in the keyring.", "Anahtarlığa kaydedildi.")};
}

QCoro::Task<VMStudioPlugins::Secret> VMStudioPlugins::secretOf(QString id, VMPluginConfigField field) {
    co_return co_await Platform::inBackground([service = pluginKeyringService(id), field] {
        static QMutex oneAtATime; // two that find none mustn't each make their own
        const QMutexLocker lock(&oneAtATime);
        Secret secret{VexoKeychainStore::read(service, field.key).value_or(QString())};
        if (secret.text.isEmpty() && field.isGenerated) {
            secret = {QString::fromLatin1(Platform::Security::randomBytes(16).toHex()), true};
            VexoKeychainStore::save(secret.text, service, field.key);
        }
        return secret;
    });
}

Operation VMStudioPlugins::copySecret(QString id, VMPluginConfigField field) {
    const VMInstalledPlugin plugin = require(id);
    const Secret secret = co_await secretOf(plugin.manifest.id, field);
    if (secret.text.isEmpty()) throw Declined(vexoText("None is saved yet.", "Henüz kaydedilmedi."));
    studio.desktop.setClipboardText(secret.text, true);
    if (secret.isNew && !plugin.state.attachedVMIDs.isEmpty()) // the keyring of before may have stayed elsewhere
        co_return {vexoText("Copied to the clipboard. It is a new password: run the plug-in's installation again to "
                            "give it to the guest.",
                            "Panoya kopyalandı. Bu yeni bir parola: misafire vermek için eklentinin kurulumunu yeniden "
                            "çalıştırın.")};
    co_return {vexoText("Copied to the clipboard.", "Panoya kopyalandı.")};
}

QCoro::Task<> VMStudioPlugins::forgetSecrets(VMPluginManifest manifest) {
    for (const VMPluginConfigField& field : manifest.configFields)
        if (field.kind == VMPluginConfigField::Kind::secret)
            co_await Platform::inBackground(VexoKeychainStore::remove, pluginKeyringService(manifest.id), field.key);
}

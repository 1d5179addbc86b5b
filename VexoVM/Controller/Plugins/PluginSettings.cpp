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
static void requireUnforwardedPort(const VMStudioViewModel& studio, quint16 port) {
    const QString number = QString::number(port);
    for (const VMMachineSpec& machine : *studio.machines)
        for (const VMPortForwardRule& rule : machine.portForwards)
            if (rule.enabled && rule.hostPort == port)
                throw Platform::Error(
                    vexoText("Port " + number + " is forwarded to '" + machine.name + "' already.",
                             number + " portu zaten '" + machine.name + "' makinesine yönlendirilmiş."));
}

static void requireFreeHostPort(quint16 port) {
    const QString number = QString::number(port);
    if (!QTcpServer().listen(QHostAddress::LocalHost, port))
        throw Platform::Error(vexoText("Port " + number + " of this computer is taken.",
                                       "Bu bilgisayarın " + number + " portu kullanımda."));
}

void VMStudioPlugins::addMachine(const VMInstalledPlugin& plugin, const QUuid& vmID,
                                 const QList<VMPluginPortSpec>& stillClosing) {
    QList<VMPortForwardRule> rules;
    for (const VMPluginPortSpec& port : plugin.manifest.forwardedPorts()) {
        requireUnforwardedPort(studio, port.hostPort);
        if (std::ranges::count(stillClosing, port.hostPort, &VMPluginPortSpec::hostPort) == 0)
            requireFreeHostPort(port.hostPort);
        rules.append({.id = QUuid::createUuid(),
                      .label = port.label.isEmpty() ? plugin.manifest.name : port.label,
                      .hostPort = port.hostPort,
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
    QList<QUuid> own;
    if (const auto machine = studio.machine(vmID))
        for (const VMPortForwardRule& rule : machine->portForwards)
            if (plugin.state.portForwardRuleIDs.contains(rule.id)) own << rule.id;
    updateState(plugin.manifest.id, [&](VMInstalledPluginState& state) {
        state.attachedVMIDs.removeAll(vmID);
        state.portForwardRuleIDs.removeIf([&](const QUuid& id) { return own.contains(id); });
    });
    for (const QUuid& ruleID : own) studio.removePortForward(ruleID, vmID);
}

Operation VMStudioPlugins::renewForwards(VMInstalledPlugin plugin, QUuid vmID) {
    const QString name = plugin.manifest.name, machineName = studio.requireMachine(vmID).name;
    dropMachine(plugin, vmID);
    try {
        addMachine(plugin, vmID, plugin.state.forwardedPorts);
    } catch (const Platform::Error& error) {
        throw Platform::Error(
            vexoText("'" + name + "' has new ports and was detached from '" + machineName + "'. ",
                     "'" + name + "' portları değişti ve '" + machineName + "' makinesinden ayrıldı. ") +
            error.text());
    }
    co_return {};
}

void VMStudioPlugins::followManifests() {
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
    co_return {vexoText("Attached '" + name + "' to '" + machineName + "'.",
                        "'" + name + "', '" + machineName + "' makinesine bağlandı.")};
}

Operation VMStudioPlugins::detach(QString id, QUuid vmID) {
    const VMInstalledPlugin plugin = require(id);
    dropMachine(plugin, vmID);
    if (m_autoStartedFor.value(plugin.manifest.id) == vmID) co_await pluginEngine.stopHostDaemon(plugin.manifest.id);
    refreshPluginPortHealth();
    co_return {};
}

// ------------------------------------------------------------------------------------------------ values
static QString pluginKeyringService(const QString& id) { return "com.pellandon.vexovm.plugin." + id; }

Operation VMStudioPlugins::configure(QString id, VMPluginConfigField field, QString value) {
    const QString service = pluginKeyringService(require(id).manifest.id);
    if (field.kind != VMPluginConfigField::Kind::secret) {
        updateState(id, [&](VMInstalledPluginState& state) { state.configValues[field.key] = value; });
        co_return {};
    }
    co_await Platform::inBackground(VexoKeychainStore::save, value, service, field.key);
    co_return {vexoText("Saved in the keyring.", "Anahtarlığa kaydedildi.")};
}

QCoro::Task<QString> VMStudioPlugins::secretOf(QString id, VMPluginConfigField field) {
    co_return co_await Platform::inBackground([service = pluginKeyringService(id), field] {
        static QMutex oneAtATime; // two that find none mustn't each make their own
        const QMutexLocker lock(&oneAtATime);
        QString secret = VexoKeychainStore::load(service, field.key).value_or(QString());
        // A new one would take the place of the one that the guest knows.
        if (secret.isEmpty() && VexoKeychainStore::exists(service, field.key))
            throw Platform::Error(vexoText("The keyring is locked.", "Anahtarlık kilitli."));
        if (secret.isEmpty() && field.isGenerated) {
            secret = QString::fromLatin1(Platform::Security::randomBytes(16).toHex());
            VexoKeychainStore::save(secret, service, field.key);
        }
        return secret;
    });
}

Operation VMStudioPlugins::copySecret(QString id, VMPluginConfigField field) {
    const QString secret = co_await secretOf(require(id).manifest.id, field);
    if (secret.isEmpty()) throw Declined(vexoText("None is saved yet.", "Henüz kaydedilmedi."));
    studio.desktop.setClipboardText(secret, true);
    co_return {vexoText("Copied to the clipboard.", "Panoya kopyalandı.")};
}

QCoro::Task<> VMStudioPlugins::forgetSecrets(VMPluginManifest manifest) {
    for (const VMPluginConfigField& field : manifest.configFields)
        if (field.kind == VMPluginConfigField::Kind::secret)
            co_await Platform::inBackground(VexoKeychainStore::remove, pluginKeyringService(manifest.id), field.key);
}

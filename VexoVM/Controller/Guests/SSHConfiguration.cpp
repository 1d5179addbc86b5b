// The machines' aliases in the user's SSH configuration.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/VMSSHConfigSyncEngine.h"
#include "VexoVMCore/Network/MachineNetwork.h"

using Platform::GuestNetwork::Endpoint;

QString VMStudioGuests::sshAlias(const QUuid& id) const {
    return VMSSHConfigSyncEngine::sshAlias(id, *studio.machines);
}

// A guest's port on this host lasts as long as its run, and afterwards may lead anywhere: entries follow at once.
void VMStudioGuests::followMachinesInSSHConfig() {
    const auto sync = [this](const auto&...) { syncSSHConfigIfWanted(); };
    on(studio.events.launched, sync); // after a run that was killed
    on(studio.events.guestHasAddress, sync);
    on(studio.events.machineCameToRest, sync);
    on(studio.events.machineAdded, sync); // an alias may pass to another machine
    on(studio.events.machineRemoved, sync);
    on(studio.events.machineChanged, [sync](const VMMachineSpec& before, const VMMachineSpec& now) {
        if (before.name != now.name || before.sshUsername != now.sshUsername || before.portForwards != now.portForwards)
            sync();
    });
    on(studio.events.settingsChanged, [sync](const VexoVMSettings& before) {
        if (!before.autoSyncSSHConfig) sync();
    });
    // Quitting waits for nothing in the background.
    on(studio.events.quitting, [this] {
        if (!studio.settings->autoSyncSSHConfig) return;
        try {
            VMSSHConfigSyncEngine::syncToDisk({}, {}, VMSSHConfigSyncEngine::defaultSSHConfigURL());
        } catch (const Platform::Error& error) {
            studio.logger.error(error.text(), "general");
        }
    });
}

// Who counts on the name hears why it can't be written, and doesn't wait for one that won't come.
QCoro::Task<> VMStudioGuests::hasAlias(QUuid id) {
    const auto getsAlias = [this, id] {
        const auto machine = studio.machine(id);
        const VMRunState state = studio.status(id).state;
        return machine && facts(state).isActive && state != VMRunState::paused && studio.settings->autoSyncSSHConfig &&
               MachineNetwork::card(*machine) && !machine->isoInstallerPath;
    };
    const auto hasAddress = [this, id] { return studio.status(id).guestIPAddress.has_value(); };
    constexpr auto patience = std::chrono::minutes(3);
    co_await Platform::until(*this, patience, [&] { return hasAddress() || !getsAlias(); }); // it may have no system
    if (!hasAddress() || !getsAlias()) co_return;
    co_await Platform::Failure::of(Platform::withTimeout(sshEndpoint(id), patience)); // others' entries don't wait
    co_await writeSSHConfig();
}

static QString leftOutOfSSHConfig(const QStringList& machines) {
    const QString names = machines.join("', '");
    return vexoText("Left out of ~/.ssh/config for an unusable SSH user name: '{0}'.",
                    "SSH kullanıcı adı kullanılamadığı için ~/.ssh/config dosyasına yazılmadı: '{0}'.", {names});
}

void VMStudioGuests::syncSSHConfigIfWanted() {
    const auto sync = [](VMStudioGuests& guests) -> QCoro::Task<> {
        const QStringList known = guests.m_refusedBySSHConfig;
        if (const auto failure = co_await Platform::Failure::of(guests.writeSSHConfig()))
            guests.studio.warn({.text = failure.text(), .holds = [&guests] { return *guests.m_isSSHConfigOutdated; }});
        else if (const QStringList refused = guests.m_refusedBySSHConfig; !refused.isEmpty() && refused != known)
            guests.studio.warn(leftOutOfSSHConfig(refused));
    };
    if (studio.settings->autoSyncSSHConfig && !studio.work().quitting().stop_requested()) Platform::spawn(sync(*this));
}

// A guest can keep its QEMU from ever answering. The other entries don't wait for it, and its own follows the answer.
QCoro::Task<std::optional<Endpoint>> VMStudioGuests::endpointForSSHConfig(QUuid id) {
    if (m_lateForSSHConfig.contains(id)) co_return std::nullopt;
    const auto ask = [](VMStudioGuests& guests, QUuid id) -> QCoro::Task<std::optional<Endpoint>> {
        std::optional<Endpoint> endpoint;
        co_await Platform::Failure::of(guests.sshEndpoint(id), &endpoint); // it may be stopping just now
        if (guests.m_lateForSSHConfig.remove(id)) guests.syncSSHConfigIfWanted();
        co_return endpoint;
    };
    try {
        co_return co_await Platform::withTimeout(ask(*this, id), std::chrono::seconds(3));
    } catch (const Platform::TimedOut&) {
        m_lateForSSHConfig.insert(id);
    }
    co_return std::nullopt;
}

QCoro::Task<> VMStudioGuests::writeSSHConfig() {
    // One after the other, each with what holds when its turn comes.
    QPromise<void> turn;
    turn.start();
    const auto nextMayGo = qScopeGuard([&] { turn.finish(); });
    co_await Platform::BackgroundWork<void>(std::exchange(m_lastSSHSync, turn.future()));

    const QList<VMMachineSpec> machines = *studio.machines;
    VMSSHConfigSyncEngine::Endpoints endpoints;
    for (const VMMachineSpec& machine : machines)
        if (const auto endpoint = co_await endpointForSSHConfig(machine.id)) endpoints.insert(machine.id, *endpoint);
    m_isSSHConfigOutdated = true;
    try {
        const auto summary = co_await Platform::inBackground(VMSSHConfigSyncEngine::syncToDisk, machines, endpoints,
                                                             VMSSHConfigSyncEngine::defaultSSHConfigURL());
        m_isSSHConfigOutdated = false;
        syncedSSHAliases = summary.hostAliases;
        m_refusedBySSHConfig = summary.refusedMachines;
    } catch (const Platform::Error& error) {
        throw Platform::Error(vexoText("`ssh NAME.vexovm` doesn't find your machines: {0}",
                                       "`ssh AD.vexovm` makinelerinizi bulamıyor: {0}", {error.text()}));
    }
}

Operation VMStudioGuests::syncSSHConfig() {
    co_await writeSSHConfig();
    const QString count = QString::number(syncedSSHAliases->size());
    const QString first = syncedSSHAliases->mid(0, 3).join(", ");
    const QString text = first.isEmpty()
                             ? vexoText("Synced {0} VM alias(es) to ~/.ssh/config",
                                        "{0} VM takma adı ~/.ssh/config dosyasına senkronize edildi.", {count})
                             : vexoText("Synced {0} VM alias(es) to ~/.ssh/config ({1})",
                                        "{0} VM takma adı ~/.ssh/config dosyasına senkronize edildi.", {count, first});
    co_return {m_refusedBySSHConfig.isEmpty() ? text : text + " — " + leftOutOfSSHConfig(m_refusedBySSHConfig)};
}

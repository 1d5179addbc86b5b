#include "VexoVM/Controller/Studio.h"

QList<VMMachineSpec> VMStudioViewModel::activeMachines() const {
    QList<VMMachineSpec> active;
    for (const auto& machine : *machines)
        if (facts(status(machine.id).state).isActive) active.append(machine);
    return active;
}

QCoro::Task<> VMStudioViewModel::shutdownAllForTermination(bool hibernateFirst) {
    tell(hibernateFirst
             ? vexoText("Saving running VM RAM state to disk before quitting…",
                        "Çıkmadan önce çalışan VM'lerin RAM durumu diske kaydediliyor…")
             : vexoText("Shutting down active VMs before quitting…", "Çıkmadan önce etkin VM'ler kapatılıyor…"));
    m->work.beginQuitting();
    m->pollTimer.stop();
    const auto hasMemoryToSave = [this](const VMMachineSpec& machine) {
        const VMRuntimeStatus status = this->status(machine.id);
        return machine.architecture != VMArchitecture::x86_64QEMU && !status.isBurnerSession &&
               (status.state == VMRunState::running || status.state == VMRunState::paused);
    };
    QList<QUuid> hibernating;
    for (const auto& machine : activeMachines())
        if (hibernateFirst && hasMemoryToSave(machine)) hibernating.append(machine.id);

    auto native = runtimeController.stopAllForTermination(hibernateFirst);
    auto emulated = qemuEngine.stopAll();
    co_await native;
    co_await emulated;

    QStringList lost;
    for (const QUuid& id : hibernating)
        if (const auto machine = this->machine(id);
            machine && runtimeStatuses.value(id).state != VMRunState::hibernated)
            lost.append(machine->name);
    if (!lost.isEmpty()) {
        const QString names = lost.join(QStringLiteral(", "));
        logger.error(QStringLiteral("Shut down instead of hibernated while quitting: ") + names, QStringLiteral("vm"));
        // The window is about to close: what it says would be lost.
        desktop.notify(QStringLiteral("VexoVM"), vexoText("Couldn't be hibernated and was shut down instead: " + names,
                                                          "Hazırda bekletilemediği için kapatıldı: " + names));
    }
    cleanupBackgroundServicesBeforeExit();
}

void VMStudioViewModel::cleanupBackgroundServicesBeforeExit() {
    m->work.beginQuitting();
    m->pollTimer.stop();
    m->hostSleep.end();
    m->suiteCommands.end();
    events.quitting.post();
    persist();
    store.flush();
}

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
    std::vector<QCoro::Task<QMap<QUuid, QString>>> ends; // side by side
    for (VMEngine* engine : engines) ends.push_back(engine->stopAllForTermination(hibernateFirst));
    QStringList lost;
    for (auto& end : ends)
        for (const auto reasons = co_await end; const auto& [id, reason] : reasons.asKeyValueRange())
            lost.append(QStringLiteral("%1 (%2)").arg(machine(id).value_or(VMMachineSpec()).name, reason));
    runtimeController.portForwardEngine.stopAllVMs();
    if (!lost.isEmpty()) {
        const QString names = lost.join(", ");
        logger.error("Shut down instead of hibernated while quitting: " + names, "vm");
        // The window is about to close: what it says would be lost.
        desktop.notify("VexoVM", vexoText("Couldn't be hibernated and was shut down instead: " + names,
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
    const bool wasSaved = store.flush();
    persist();
    if (!store.flush() && !wasSaved) desktop.notify("VexoVM", inventoryIsUnsaved()); // no banner would be seen
}

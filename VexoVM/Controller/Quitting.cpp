/*
 * Brings the active machines to an end before the application quits, then closes the background
 * services and writes the records out. shutdownAllForTermination sets the flags first, starts a
 * loop beside itself that asks about slow guests, makes room if machines are to be hibernated, and
 * then has the engines stop theirs. Losses are collected as each engine finishes.
 * isQuittingAttended ties the parts together: the engines read it through a callback, the loop
 * runs while it is set, and quitUnattended clears it in the midst of it all.
 */
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Studio.h"
#include <QCoroTimer>
#include <QDeadlineTimer>

QList<VMMachineSpec> VMStudioViewModel::activeMachines() const {
    QList<VMMachineSpec> active;
    for (const auto& machine : *machines)
        if (facts(status(machine.id).state).isActive) active.append(machine);
    return active;
}

// Only one sentence is given per machine, and having been forced off comes first: if shared files
// were open as well, that isn't mentioned. Without any flag, what is left is a machine that was
// shut down because it couldn't be hibernated.
static QString loss(const QString& name, const VMTerminationLoss& loss) {
    const QString& reason = loss.whyNotHibernated;
    if (loss.wasForcedOff)
        return reason.isEmpty()
                   ? vexoText("'{0}' didn't shut down in time and was forced off: what its guest hadn't saved is lost.",
                              "'{0}' zamanında kapanmadı ve zorla kapatıldı: misafirin kaydetmedikleri kayboldu.",
                              {name})
                   : vexoText("'{0}' didn't shut down in time and was forced off: what its guest hadn't saved is lost "
                              "({1}).",
                              "'{0}' zamanında kapanmadı ve zorla kapatıldı: misafirin kaydetmedikleri kayboldu ({1}).",
                              {name, reason});
    if (loss.hadSharedFilesOpen)
        return vexoText("'{0}' was hibernated while it had files open in its shared folders. They were cut off: what "
                        "was being written to them may be incomplete.",
                        "'{0}' paylaşılan klasörlerinde açık dosyalar varken hazırda bekletildi. Dosyalar kesildi: "
                        "onlara yazılmakta olan eksik kalmış olabilir.",
                        {name});
    return reason.isEmpty() ? vexoText("'{0}' couldn't be hibernated and was shut down instead.",
                                       "'{0}' hazırda bekletilemediği için kapatıldı.", {name})
                            : vexoText("'{0}' couldn't be hibernated and was shut down instead ({1}).",
                                       "'{0}' hazırda bekletilemediği için kapatıldı ({1}).", {name, reason});
}

// What quitting cuts off gives the room that it was promised back once it has ended. A guest's memory may need that.
static QCoro::Task<> leaveRoomToMemory(VMStudioViewModel& studio) {
    bool isCutOff = !studio.work().inProgress().isEmpty();
    // The loop goes over a copy, since downloadReported replaces downloadJobs whenever a job
    // reports.
    for (const VMDownloadJob& job : QList(*studio.images().downloadJobs)) {
        if (!job.isInProgress()) continue;
        studio.images().downloader.pause(job.id); // the next launch lists it
        isCutOff = true;
    }
    // If nothing was cut off, no room will come free, and waiting would only cost time.
    if (!isCutOff) co_return;
    // The first check comes at once, the next ones about every 100 ms. After five seconds it
    // returns all the same, and hibernating is tried with the room there is.
    for (QDeadlineTimer patience(5000); !patience.hasExpired();) { // a logout leaves little time
        if ((co_await studio.runtimeController.whyNotHibernated()).isEmpty()) co_return;
        co_await QCoro::sleepFor(std::chrono::milliseconds(100));
    }
}

QCoro::Task<> VMStudioViewModel::shutdownAllForTermination(bool hibernateFirst, bool isAttended) {
    note(hibernateFirst
             ? vexoText("Saving running VM RAM state to disk before quitting…",
                        "Çıkmadan önce çalışan VM'lerin RAM durumu diske kaydediliyor…")
             : vexoText("Shutting down active VMs before quitting…", "Çıkmadan önce etkin VM'ler kapatılıyor…"));
    m->work.beginQuitting();
    m->pollTimer.stop();
    // Both flags have to be set before askAboutSlowGuests is spawned: its loop ends at once if
    // quitting isn't attended. Changing isEnding also makes questions that are still open from
    // before fall away.
    isEnding = true;
    m->isQuittingAttended = isAttended;
    Platform::spawn(m->askAboutSlowGuests());
    if (hibernateFirst) co_await leaveRoomToMemory(*this);
    // A QCoro task starts running when it is called, so all engines are stopping by the time the
    // first is awaited. The wait is as long as the slowest takes, not the sum.
    std::vector<QCoro::Task<QMap<QUuid, VMTerminationLoss>>> ends; // side by side
    for (VMEngine* engine : engines)
        ends.push_back(engine->stopAllForTermination(hibernateFirst, [this] { return *m->isQuittingAttended; }));
    // The map is kept in a variable of the loop because asKeyValueRange only refers to it.
    for (auto& end : ends)
        for (const auto losses = co_await end; const auto& [id, lost] : losses.asKeyValueRange())
            m->work.lose(loss(machine(id).value_or(VMMachineSpec()).name, lost));
    runtimeController.portForwardEngine.stopAllVMs();
    cleanupBackgroundServicesBeforeExit();
}

// A question about slow guests that is open stops holding, and canBeAsked refuses new ones as long
// as isEnding is set.
void VMStudioViewModel::quitUnattended() { m->isQuittingAttended = false; }

// A service may take minutes to stop, an update longer. Who sits there decides how long that may be. One whose drive is
// full or gone halts again each time that its power button is pressed, and would never end.
QCoro::Task<> VMStudioViewModel::Private::askAboutSlowGuests() {
    const auto isUp = [this](const QUuid& id) { return facts(studio.status(id).state).isUp; }; // and isn't being saved
    while (*isQuittingAttended) {
        // The wait comes first, so guests that shut down within the grace period cause no
        // question. Every continue below leads back here, so a question that was turned down
        // returns after another full period at the earliest.
        co_await QCoro::sleepFor(studio.runtimeController.shutdownGrace);
        QStringList names;
        QList<QUuid> slow;
        for (const auto& machine : studio.activeMachines()) {
            if (!isUp(machine.id)) continue;
            names.append(machine.name);
            slow.append(machine.id);
        }
        // The flag may have been cleared during the sleep; continue then ends the loop through its
        // condition.
        if (slow.isEmpty() || !*isQuittingAttended) continue;
        const QString list = names.join(", ");
        Platform::Alert alert = forceOffQuestion();
        alert.message = vexoText("VexoVM quits once these have shut down: {0}",
                                 "Şunlar kapandığında VexoVM'den çıkılacak: {0}", {list});
        alert.isForAllWindows = true;
        // With three machines named, the question stands until the last of them is down, even if
        // two have ended meanwhile.
        const auto holds = [this, slow, isUp] { return *isQuittingAttended && std::ranges::any_of(slow, isUp); };
        try {
            if ((co_await studio.ask(alert, {.holds = holds})).button != 1) continue;
        } catch (const Platform::Error&) { // things have changed
            continue;
        }
        // Some may have shut down while the question was open, so each state is looked at again.
        // The stops are spawned, so that one doesn't hold up the next.
        for (const QUuid& id : slow)
            if (isUp(id)) Platform::spawn(studio.engine(id).forceStop(id));
    }
}

void VMStudioViewModel::cleanupBackgroundServicesBeforeExit() {
    logger.info("VexoVM quits.", "studio");
    // After shutdownAllForTermination this and the timer's stop happen for the second time, so
    // both have to bear being repeated.
    m->work.beginQuitting();
    m->pollTimer.stop();
    m->hostSleep.end();
    m->suiteCommands.end();
    events.quitting.post();
    // What was waiting is flushed first, then the current state is handed over and flushed too.
    // The second flush stands on the left of && because it has to run even if the first succeeded.
    // The notice comes only if both failed.
    const bool wasSaved = store.flush();
    persist();
    if (!store.flush() && !wasSaved) desktop.notify("VexoVM", inventoryIsUnsaved()); // no news would be seen
}

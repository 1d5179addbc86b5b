/*
 * Takes snapshots of running machines at the interval in their record and lets the oldest of its
 * own go. Each poll starts a round through the machines, one after another: isDue() decides,
 * guard() makes the attempt and tells of a failure, and takeSnapshot() records the result.
 * m_isEvaluating keeps it to one round at a time, and m_underWay to one attempt for each machine.
 */
#include "VexoVM/Controller/SmartGuard/VMStudioSmartGuard.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/AutomaticSnapshots.h"
#include "VexoVMCore/Disks/Snapshots.h"

// The order comes from addSnapshot(), which puts each new one at the front. latest() and the
// choice of the surplus count on it.
static QList<VMSnapshot> guardedSnapshots(const VMMachineSpec& machine) { // the newest first
    QList<VMSnapshot> guarded = machine.snapshots;
    guarded.removeIf(std::not_fn(AutomaticSnapshots::isSmartGuard));
    return guarded;
}

VMStudioSmartGuard::VMStudioSmartGuard(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    on(studio.events.polled,
       [this] { Platform::spawn(evaluateSmartGuardSnapshotsIfDue(QDateTime::currentDateTime())); });
}

bool VMStudioSmartGuard::isDue(const VMMachineSpec& machine, const QDateTime& now) const {
    if (machine.smartGuardIntervalMinutes < 1) return false;
    // A burner run leaves the disk as it is: copies of that would only push older snapshots out.
    if (const VMRuntimeStatus status = studio.status(machine.id); !status.isLive() || status.isBurnerSession)
        return false;
    // An interval of 60 minutes gives a pause of 10 after an attempt, one of 5 minutes a pause of
    // 5. A machine without an attempt gets a date exactly one pause back, which no longer counts
    // as within it.
    const qint64 interval = machine.smartGuardIntervalMinutes * 60, pause = qMin<qint64>(interval, 10 * 60);
    // While the clock was ahead, it may have written dates that are long in coming.
    const auto isWithin = [&](qint64 seconds) {
        return [&now, seconds](const QDateTime& date) { return date <= now && date.secsTo(now) < seconds; };
    };
    // What made the last attempt fail may be over soon.
    if (isWithin(pause)(lastSmartGuardCheckByVM.value(machine.id, now.addSecs(-pause)))) return false;
    QList<QDateTime> taken;
    for (const VMSnapshot& snapshot : guardedSnapshots(machine)) taken << snapshot.createdAt;
    // Without a snapshot the interval runs from the last start, so a machine that was just started
    // isn't due at once.
    if (taken.isEmpty()) taken << machine.lastBootedAt.value_or(machine.createdAt);
    // All dates are asked, as the newest may lie in the future and say nothing. At 60 minutes,
    // snapshots 50 and 110 minutes old mean not due.
    return std::ranges::none_of(taken, isWithin(interval));
}

QCoro::Task<> VMStudioSmartGuard::evaluateSmartGuardSnapshotsIfDue(QDateTime now) {
    // Returns before `ended` exists, which would otherwise reset the flag of the round still at
    // work.
    if (std::exchange(m_isEvaluating, true)) co_return;
    const auto ended = atExit([this] { m_isEvaluating = false; });
    // Goes through a copy, since the list may change at each wait. It only supplies the ids.
    for (const VMMachineSpec& listed : QList(*studio.machines)) {
        const auto current = studio.machine(listed.id); // the snapshot of the one before takes its time
        if (!current || m_underWay.contains(listed.id) || !isDue(*current, now) ||
            studio.work().quitting().stop_requested())
            continue;
        // The failure is dropped, so that the next machine gets its turn. An attempt that outlasts
        // the patience may still be under way in a later round.
        co_await Platform::Failure::of(Platform::withTimeout(guard(*current, now), patience));
    }
}

QCoro::Task<> VMStudioSmartGuard::guard(VMMachineSpec machine, QDateTime now) {
    m_underWay.insert(machine.id);
    const auto ended = atExit([this, id = machine.id] { m_underWay.remove(id); });
    // Noted before the attempt, so that one that fails is followed by the pause too.
    lastSmartGuardCheckByVM[machine.id] = now;
    const QString name = "SmartGuard " + now.toString("yyyy-MM-dd HH:mm");
    const auto failure = co_await Platform::Failure::of(takeSnapshot(machine, name));
    if (!failure) {
        studio.logger.info("SmartGuard snapshot created for '" + machine.name + "': " + name, "snapshot");
        co_return;
    }
    // Who counts on them must know. A machine that was put to rest meanwhile needs none.
    const auto latest = [this, id = machine.id] {
        // Read from the current record at each call, while `before` stays fixed: the next snapshot
        // that succeeds changes the id, and the warning goes.
        return guardedSnapshots(studio.machine(id).value_or(VMMachineSpec())).value(0).id;
    };
    if (studio.status(machine.id).isLive())
        studio.warn(
            {.text = vexoText("SmartGuard snapshot failed for '{0}': {1}",
                              "'{0}' için SmartGuard snapshot'ı alınamadı: {1}", {machine.name, failure.text()}),
             .machine = machine.id,
             .holds = [latest, before = latest()] { return latest() == before; }});
    else
        studio.logger.info("SmartGuard snapshot failed for '" + machine.name + "': " + failure.text(), "snapshot");
}

QCoro::Task<> VMStudioSmartGuard::takeSnapshot(VMMachineSpec machine, QString name) {
    VMSnapshot snapshot = co_await studio.engine(machine.id).snapshotRunning(machine, name, "Automatic SmartGuard");
    snapshot.origin = VMSnapshotOrigin::smartGuard;
    if (snapshot.usedAPFSClone) snapshot.notes += " CoW";
    co_await studio.work().addSnapshot(machine.id, snapshot, [](VMMachineSpec& record) {
        // The new one is already in the record. With a limit of 3 and four guarded ones, mid(3)
        // gives the oldest. A limit of 0 counts as 1, or the snapshot just taken would go as well.
        const QList<VMSnapshot> surplus = guardedSnapshots(record).mid(qMax(record.smartGuardMaxSnapshots, 1));
        for (const VMSnapshot& old : surplus) DiskAndAPFSSnapshotEngine::removeSnapshotRecord(record, old.id);
        return surplus;
    });
}

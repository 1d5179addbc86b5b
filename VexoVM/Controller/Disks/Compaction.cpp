// Gives the host back what the disks of machines at rest no longer use.
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/Compaction.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/SavedMemory.h"

using Result = DiskAndAPFSSnapshotEngine::DiskCompactionResult;

// The lambda takes its own copy of the machine and fetches the stop token before it leaves for the
// background, so it doesn't touch the studio from there. The claim comes first and lives until the
// lambda returns: the check for saved memory and the compaction both happen under it. An exception
// from any of the three reaches the caller through co_await.
QCoro::Task<Result> VMStudioDisks::compact(VMMachineSpec machine) {
    co_return co_await Platform::inBackground([machine, stop = studio.work().quitting()] {
        const auto claim = VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::compacting);
        SavedMemory(machine).mustNotExist();
        return DiskAndAPFSSnapshotEngine::compactSparseRawDisk(claim, machine.diskImagePath(), {.stop = stop});
    });
}

Operation VMStudioDisks::compactPrimaryDisk(QUuid id, Asker by) {
    const QString name = studio.requireMachine(id).name;
    co_await studio.guardMutationAllowed(
        id,
        {.title = vexoText("Stop '{0}' to Reclaim SSD Space", "SSD Alanı Geri Kazanmak İçin '{0}' Kapatılmalı", {name}),
         .detail =
             vexoText("'{0}' must be shut down before punching zeroed blocks back to free space on the host's SSD.",
                      "Seyrek blok sıkıştırması yapmadan önce '{0}' kapatılmalıdır.", {name}),
         .by = by});

    // Kept in the coroutine's frame, so it outlasts the suspension below and ends when the
    // operation returns or throws.
    const auto busy = studio.work().beBusy();
    // The machine is looked up again, since its record may have changed while the guard was
    // awaited.
    const Result result = co_await compact(studio.requireMachine(id));
    // Comes before the test for an early end, because an interrupted run has also given blocks
    // back and the cached figures are stale either way.
    disksChanged();
    const QString reclaimed = VexoByteFormatter::format(result.reclaimedBytes());
    if (result.endedEarly)
        throw Declined(vexoText("Compacting '{0}' was interrupted after reclaiming {1}.",
                                "'{0}' sıkıştırması {1} geri kazanıldıktan sonra kesildi.", {name, reclaimed}));
    const QString left = VexoByteFormatter::format(result.afterAllocatedBytes);
    co_return {vexoText("Compact complete for '{0}': Reclaimed {1} (now {2} on SSD).",
                        "'{0}' disk sıkıştırması tamamlandı: {1} SSD alanı geri kazanıldı (şu an {2}).",
                        {name, reclaimed, left})};
}

// Works through the machines one after the other. A failure is collected and doesn't keep the rest
// from their turn. The whole operation fails only if there were problems and no disk was finished.
Operation VMStudioDisks::compactAllStoppedMachines() {
    const auto isAtRest = [this](const QUuid& id) {
        return !facts(studio.status(id).state).isActive && !studio.runStates.hasSavedMemory(id);
    };
    // Only ids are kept, not references into the list, because the list may change while a
    // compaction is awaited.
    QList<QUuid> candidates;
    for (const auto& machine : *studio.machines)
        if (isAtRest(machine.id)) candidates.append(machine.id);
    if (candidates.isEmpty())
        throw Declined(vexoText("No stopped VMs available to compact right now (stop running/hibernated VMs first).",
                                "Şu an sıkıştırılabilecek durmuş VM yok (önce çalışan veya hazırda bekleyen "
                                "VM'leri kapatın)."));

    const auto busy = studio.work().beBusy();
    int count = 0;
    qint64 reclaimed = 0;
    QStringList problems;
    for (const QUuid& id : candidates) {
        const auto machine = studio.machine(id);
        if (!machine || !isAtRest(id)) continue; // things have changed meanwhile
        const auto progress = studio.work().showProgress(
            vexoText("Compacting disk for '{0}'…", "'{0}' diski sıkıştırılıyor…", {machine->name}), id);
        try {
            const Result result = co_await compact(*machine);
            // Bytes count even if the run ended early, the machine doesn't. If one disk gives back
            // 3 GB and a second 1 GB before it is stopped, the message says 1 disk and 4 GB.
            reclaimed += result.reclaimedBytes();
            if (!result.endedEarly) ++count;
        } catch (const std::exception& error) { // the others go on
            problems << machine->name + ": " + Platform::errorText(error);
        }
    }
    disksChanged();
    // With three candidates and two failures, count is 1: the two problems become warnings and the
    // operation still reports success. If all three fail, their texts are thrown together, one to
    // a line.
    if (count == 0 && !problems.isEmpty()) throw Platform::Error(problems.join(u'\n'));
    for (const QString& problem : problems) studio.warn(problem);
    const QString total = VexoByteFormatter::format(reclaimed), number = QString::number(count);
    co_return {vexoText("Compacted {0} VM disk(s) — reclaimed {1} back to the host's SSD!",
                        "{0} VM diski sıkıştırıldı — ana makinenin SSD'sine {1} alan geri kazanıldı!",
                        {number, total})};
}

// Acts on the change from active to stopped, so a second report of a stopped machine starts
// nothing. The compaction is spawned, and this handler returns without waiting for it.
void VMStudioDisks::machineCameToRest(const QUuid& id, const VMRuntimeStatus& before) {
    const bool wasShutDown = studio.runStates.reported(id).state == VMRunState::stopped;
    if (wasShutDown && facts(before.state).isActive && !before.isBurnerSession)
        Platform::spawn(compactAfterShutdown(id));
}

// The threshold is 256 << 20, or 268,435,456 bytes written. If the written size can't be told it
// counts as 0, and the disk is left alone.
static bool isWorthCompacting(const VMMachineSpec& machine) {
    return !machine.hasHibernatedState() &&
           DiskAndAPFSSnapshotEngine::writtenBytes(machine.diskImagePath()).value_or(0) >= qint64(256) << 20;
}

QCoro::Task<> VMStudioDisks::compactAfterShutdown(QUuid id) {
    const auto stopped = studio.machine(id);
    if (!stopped || !stopped->autoReclaimSSDOnShutdown) co_return;
    // Asks for the size in the background, which suspends this task. What was read before may be
    // outdated afterwards.
    const bool isWorthIt = co_await Platform::inBackground(isWorthCompacting, *stopped);
    // Tested after the suspension, with no further one before the insert below. So of two tasks
    // for the same machine, the second finds the id and leaves.
    if (!isWorthIt || studio.autoCompactingVMIDs.contains(id)) co_return;

    studio.autoCompactingVMIDs.insert(id);
    co_await QCoro::sleepFor(std::chrono::milliseconds(700));
    const auto machine = studio.machine(id); // may have been started again, changed or deleted
    // Looks at everything afresh after the pause. The state must be exactly stopped, and a program
    // that is quitting starts no new compaction.
    if (machine && !studio.work().quitting().stop_requested() && studio.status(id).state == VMRunState::stopped) {
        try {
            const Result result = co_await compact(*machine);
            disksChanged();
            // Less than 16 << 20, or 16,777,216 bytes, isn't worth a message. The caches were
            // refreshed all the same.
            if (result.reclaimedBytes() >= qint64(16) << 20) {
                const QString reclaimed = VexoByteFormatter::format(result.reclaimedBytes());
                studio.tell(vexoText("Auto SSD Cleanup ('{0}'): Reclaimed {1} back to the host's SSD by hole punching.",
                                     "Otomatik SSD Temizliği ('{0}'): boş bloklar bırakılarak ana makinenin SSD'sine "
                                     "{1} geri kazanıldı.",
                                     {machine->name, reclaimed}),
                            id);
            }
        } catch (const std::exception& error) {
            // Nobody asked for this run, so its failure goes to the log and not to the person.
            studio.logger.error(QStringLiteral("Auto shutdown compact skipped for %1: %2")
                                    .arg(machine->name, Platform::errorText(error)),
                                "disk");
        }
    }
    // Skipped, finished and failed runs all come through here. An id left in the set would keep
    // later shutdowns of this machine from being compacted.
    studio.autoCompactingVMIDs.remove(id);
}

void VMStudioDisks::disksChanged() {
    studio.refreshDiskAndHibernationCache();
    studio.refreshHostCapabilities();
}

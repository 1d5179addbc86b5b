// Gives the host back what the disks of machines at rest no longer use.
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Studio.h"

using Result = DiskAndAPFSSnapshotEngine::DiskCompactionResult;

// Throws if the claim can't be taken or the work fails, so callers keep it inside a try. The spec
// is a copy, which stays valid while the work runs in the background.
QCoro::Task<Result> VMStudioViewModel::Private::compact(VMMachineSpec machine) {
    const auto claim = VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::compacting);
    // The claim is captured as well, which ties it to the work that writes to the disk. The stop
    // token lets quitting end a long run.
    const auto work = [claim, disk = machine.diskImagePath(), stop = quitting.get_token()] {
        return DiskAndAPFSSnapshotEngine::compactSparseRawDisk(claim, disk, {.stop = stop});
    };
    co_return co_await Platform::inBackground(work);
}

void VMStudioViewModel::compactPrimaryDisk(const QUuid& id) { Platform::spawn(m->compactOnRequest(id)); }

QCoro::Task<> VMStudioViewModel::Private::compactOnRequest(QUuid id) {
    // The studio can be gone after any wait, so this is tested before it is touched again, in the
    // error handler too.
    const auto alive = lifetime.token();
    const auto asked = studio.machine(id);
    if (!asked) co_return;
    MutationGuard guard;
    guard.actionTitleEN = "Reclaim SSD Space";
    guard.actionTitleTR = "SSD Alanı Geri Kazanmak";
    guard.detailEN =
        "'" + asked->name + "' must be shut down before punching zeroed APFS blocks back to macOS SSD free space.";
    guard.detailTR = "APFS seyrek blok sıkıştırması yapmadan önce '" + asked->name + "' kapatılmalıdır.";
    const bool isAllowed = co_await studio.guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;
    // Looked up again: the guard may have waited for a person, and the machine may have been
    // changed or deleted meanwhile.
    const auto machine = studio.machine(id);
    if (!machine) co_return;

    const auto busy = beBusy();
    try {
        const Result result = co_await compact(*machine);
        if (!alive) co_return;
        const QString reclaimed = VexoByteFormatter::format(result.reclaimedBytes());
        const QString left = VexoByteFormatter::format(result.afterAllocatedBytes);
        studio.statusBanner = vexoText("APFS Compact complete for '" + machine->name + "': Reclaimed " + reclaimed +
                                           " (now " + left + " on SSD).",
                                       "'" + machine->name + "' APFS disk sıkıştırması tamamlandı: " + reclaimed +
                                           " SSD alanı geri kazanıldı (şu an " + left + ").");
        disksChanged();
    } catch (const std::exception& error) {
        if (alive) studio.errorBanner = Platform::errorText(error);
    }
}

void VMStudioViewModel::compactAllStoppedMachines() { Platform::spawn(m->compactAllStopped()); }

QCoro::Task<> VMStudioViewModel::Private::compactAllStopped() {
    const auto alive = lifetime.token();
    // A machine that ended in an error is at rest too. This is asked twice, when collecting and
    // again right before each disk.
    const auto isAtRest = [this](const QUuid& id) {
        const VMRunState state = studio.status(id).state;
        return state == VMRunState::stopped || state == VMRunState::error;
    };
    // The IDs are collected first, because the list of machines can change during the waits and
    // must not be iterated across them.
    QList<QUuid> candidates;
    for (const auto& machine : *studio.machines)
        if (isAtRest(machine.id)) candidates.append(machine.id);
    if (candidates.isEmpty()) {
        studio.statusBanner =
            vexoText("No stopped VMs available to compact right now (stop running/hibernated VMs first).",
                     "Şu an sıkıştırılabilecek durmuş VM yok (önce çalışan veya hazırda bekleyen "
                     "VM'leri kapatın).");
        co_return;
    }

    const auto busy = beBusy();
    int count = 0;
    qint64 reclaimed = 0;
    for (const QUuid& id : candidates) {
        const auto machine = studio.machine(id);
        if (!machine || !isAtRest(id)) continue; // things have changed meanwhile
        studio.statusBanner = vexoText("Compacting APFS disk for '" + machine->name + "'…",
                                       "'" + machine->name + "' APFS diski sıkıştırılıyor…");
        try {
            const Result result = co_await compact(*machine);
            ++count;
            reclaimed += result.reclaimedBytes();
        } catch (const std::exception& error) {
            // The others go on, and the count tells.
        }
        // Stands after the handler, so it also covers a machine whose compaction failed.
        if (!alive) co_return;
    }
    // Once for the whole run, instead of after each disk.
    disksChanged();
    // If three disks were tried, one failed and the others gave back 2 GB and 1 GB, this tells of
    // 2 disks and 3 GB.
    const QString total = VexoByteFormatter::format(reclaimed), number = QString::number(count);
    studio.statusBanner = vexoText("Compacted " + number + " VM disk(s) — reclaimed " + total + " back to Mac SSD!",
                                   number + " VM diski sıkıştırıldı — Mac SSD'ye " + total + " alan geri kazanıldı!");
}

// Reads the file's allocation and so runs in the background. Counted is what the disk really
// occupies, not its nominal size: below 256 << 20 bytes, which is 256 MiB, it is left alone, and
// so is a machine with a hibernated state.
static bool isWorthCompacting(const VMMachineSpec& machine) {
    return !machine.hasHibernatedState() &&
           DiskAndAPFSSnapshotEngine::actualAllocatedBytes(machine.diskImagePath()) >= qint64(256) << 20;
}

QCoro::Task<> VMStudioViewModel::Private::compactAfterShutdown(QUuid id) {
    const auto alive = lifetime.token();
    const auto stopped = studio.machine(id);
    if (!stopped || !stopped->autoReclaimSSDOnShutdown) co_return;
    const auto look = [machine = *stopped] { return isWorthCompacting(machine); };
    const bool isWorthIt = co_await Platform::inBackground(look);
    // `alive` must be tested first, since the set belongs to the studio. The set keeps a second
    // run for the same machine from starting while one is under way.
    if (!alive || !isWorthIt || studio.autoCompactingVMIDs.contains(id)) co_return;

    // Has to come out again at the end, or this machine would never be compacted automatically
    // again. The returns in between are taken only when the studio is gone.
    studio.autoCompactingVMIDs.insert(id);
    const auto settle = std::chrono::milliseconds(700);
    co_await QCoro::sleepFor(settle);
    if (!alive) co_return;
    const auto machine = studio.machine(id); // may have been started again, changed or deleted
    // Stricter than compactAllStopped: a machine that ended in an error is not touched without
    // being asked.
    if (machine && !quitting.stop_requested() && studio.status(id).state == VMRunState::stopped) {
        try {
            const Result result = co_await compact(*machine);
            if (!alive) co_return;
            disksChanged();
            // 16 << 20 bytes are 16 MiB. A run that gives back 10 MiB refreshes the figures but
            // shows no banner.
            if (result.reclaimedBytes() >= qint64(16) << 20) {
                const QString reclaimed = VexoByteFormatter::format(result.reclaimedBytes());
                studio.statusBanner =
                    vexoText("Auto SSD Cleanup ('" + machine->name + "'): Reclaimed " + reclaimed +
                                 " back to Mac SSD via APFS F_PUNCHHOLE.",
                             "Otomatik SSD Temizliği ('" + machine->name + "'): APFS F_PUNCHHOLE ile Mac SSD'ye " +
                                 reclaimed + " geri kazanıldı.");
            }
        } catch (const std::exception& error) {
            if (!alive) co_return;
            // Nobody asked for this run, so its failure goes to the log and not into the error
            // banner.
            studio.logger.error(QStringLiteral("Auto shutdown compact skipped for %1: %2")
                                    .arg(machine->name, Platform::errorText(error)),
                                QStringLiteral("disk"));
        }
    }
    studio.autoCompactingVMIDs.remove(id);
}

// Compaction changes both what the disks occupy and what the host has free, so both are read anew.
void VMStudioViewModel::Private::disksChanged() {
    studio.refreshDiskAndHibernationCache();
    studio.refreshHostCapabilities();
}

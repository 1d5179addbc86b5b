// What a guest does to its own disk at the studio's request.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskGrowth.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include <QFileInfo>

static const QString partition = QStringLiteral("partition"); // what the news are on

Operation VMStudioGuests::growGuestRootPartition(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(machine.guestOS);
    const VMRuntimeStatus status = studio.status(id);
    QString problem;
    if (status.state == VMRunState::running && status.guestIPAddress) {
        const QString size = QString::number(machine.diskSizeGB);
        // The failure is taken as a value instead of an exception, so that the method can go on to
        // offer the command on the clipboard.
        const auto failure = co_await Platform::Failure::of(runToSuccess(
            id, {command},
            vexoText("Growing root partition & filesystem inside '{0}' to {1} GB…",
                     "'{0}' içindeki kök bölüm ve dosya sistemi {1} GB'a büyütülüyor…", {machine.name, size})));
        if (!failure) {
            // Takes away the warning that growPartitionOnceReachable() may have left for this
            // machine, as the resize it asks for has now run. News on other topics or machines
            // stay.
            studio.news.closeIf([id](const VMNews& news) { return news.machine == id && news.topic == partition; });
            co_return {vexoText("The resize has run in '{0}'. Guest SSH shows the size that it reached.",
                                "'{0}' içinde genişletme çalıştı. Ulaşılan boyutu Misafir SSH gösterir.",
                                {machine.name})};
        }
        problem = failure.text();
    }
    // Reached in two ways. If the guest wasn't running or had no address, the problem is empty and
    // the copy counts as success. If the command failed, its reason and the hint about the
    // clipboard are thrown together.
    studio.desktop.setClipboardText(command);
    const QString copied = vexoText(
        "Copied guest partition resize command — paste it inside '{0}' Terminal once booted.",
        "Bölüm genişletme komutu panoya kopyalandı — VM açıldığında Terminal'e yapıştırabilirsiniz.", {machine.name});
    if (!problem.isEmpty()) throw Platform::Error(problem + u'\n' + copied); // a person can type their password there
    co_return {copied};
}

// A guest that has its address doesn't answer to SSH yet. If it never does, the command's own result says why.
static QCoro::Task<VMGuestExecResult> growOnceReachable(VMStudioGuests& guests, QUuid id, QString command) {
    // Waits up to 5 minutes. The outcome of the wait isn't used, since the command is tried in
    // either case.
    co_await guests.answersWithin(id, std::chrono::minutes(5));
    co_return co_await guests.runInGuest(id, {command});
}

// Once for each time that the disk has grown, since somebody may then do it by hand. Only a guest that ends before it
// has answered gets another try at its next boot.
QCoro::Task<> VMStudioGuests::growPartitionOnceReachable(QUuid id) {
    if (m_growingVMIDs.contains(id)) co_return;
    m_growingVMIDs.insert(id);
    // Set up only after the check above, so a second call that leaves early doesn't remove the
    // mark of the first.
    const auto finished = atExit([this, id] { m_growingVMIDs.remove(id); });
    const QString command =
        DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(studio.requireMachine(id).guestOS);
    VMGuestExecResult result;
    const auto failure = co_await Platform::Failure::of(growOnceReachable(*this, id, command), &result);
    const auto machine = studio.machine(id);
    // True once the command has reached the guest, whatever its exit code. The result is looked at
    // only without a failure, since otherwise it was never filled in.
    const bool hasRun = !failure && result.exitCode != VMGuestSSHExecEngine::noConnection;
    // Leaves the pending flag as it is if the machine is gone, the studio is quitting, or the
    // guest ended before it answered. A guest that is still live but never answered goes on: its
    // flag is cleared and the warning shown.
    if (!machine || studio.work().quitting().stop_requested() || (!hasRun && !studio.status(id).isLive())) co_return;
    // Cleared before success is looked at, so a failed resize isn't tried again at each boot. The
    // warning's button is the way to repeat it.
    studio.updateMachine(id, [](VMMachineSpec& machine) { machine.pendingAutoGrowPartition = false; });
    if (!failure && result.succeeded()) co_return;
    studio.warn({.text = vexoText("The disk of '{0}' has grown, its partition hasn't: {1}",
                                  "'{0}' diski büyüdü, ancak bölümü büyümedi: {1}",
                                  {machine->name, failure ? failure.text() : reasonOf(result)}),
                 .machine = id,
                 .topic = partition,
                 .action = VMNews::Action{vexoText("Grow Guest Partition", "VM Bölümünü Genişlet"),
                                          [this, id] { studio.request(growGuestRootPartition(id)); }}});
}

Operation VMStudioGuests::trimGuestDiskNow(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const VMRuntimeStatus status = studio.status(id);
    // A machine at rest has no guest to do the trim, so its disk image is compacted directly.
    if (!facts(status.state).isActive) co_return co_await studio.disks().compactPrimaryDisk(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine.guestOS);
    if (status.guestIPAddress) {
        // Unlike with the partition, a failure goes straight to the caller. The clipboard serves
        // only a guest without an address.
        co_await runToSuccess(
            id, {command},
            vexoText(
                "Trimming deleted guest blocks inside '{0}' (`fstrim`) — host SSD space will be reclaimed on shutdown.",
                "'{0}' içindeki silinmiş bloklar temizleniyor (`fstrim`) — ana makinenin SSD alanı kapanışta geri "
                "kazanılacak.",
                {machine.name}));
        co_return {vexoText("Trimmed the deleted blocks inside '{0}' (`fstrim`).",
                            "'{0}' içindeki silinmiş bloklar temizlendi (`fstrim`).", {machine.name})};
    }
    studio.desktop.setClipboardText(command);
    co_return {vexoText(
        "Copied guest TRIM command — paste it inside '{0}' Terminal, then shut down to reclaim host SSD space.",
        "TRIM komutu panoya kopyalandı — '{0}' Terminal'ine yapıştırın, ardından ana makinenin SSD alanını geri "
        "kazanmak için kapatın.",
        {machine.name})};
}

// Say the last trim was at 10:00 and the last write at 10:30:00. At 10:30:05 the disk isn't quiet
// yet; at 10:30:11 it is, and the trim is due. If writing never pauses, it becomes due just after
// 11:00. A last write at 10:00:40 falls within the minute after the trim and doesn't count as
// news.
bool VMStudioGuests::isTrimDue(const QDateTime& up, const QDateTime& trimmed, const QDateTime& written,
                               const QDateTime& now) {
    // What a boot or the trim itself has written is on the disk within a minute.
    const QDateTime last = std::max(up, trimmed);
    const bool hasNews = last.addSecs(60) < written;
    // Some guests write all the time.
    const bool isQuiet = written.addSecs(10) < now || last.addSecs(60 * 60) < now;
    // Keeps trims at least 20 minutes apart: after one at 10:00, a write at 10:05 has to wait
    // until past 10:20.
    return hasNews && isQuiet && (!trimmed.isValid() || trimmed.addSecs(20 * 60) < now);
}

QCoro::Task<> VMStudioGuests::trimWhileIdle(QUuid id) {
    const auto machine = studio.machine(id);
    const VMRuntimeStatus status = studio.status(id);
    // Leaves silently unless all of this holds. The address and the start time are needed further
    // down, and the set keeps a trim that takes long from overlapping with the next call.
    if (!machine || !machine->autoReclaimSSDOnShutdown || machine->guestOS != VMGuestOS::linux ||
        status.state != VMRunState::running || status.isBurnerSession || !status.guestIPAddress || !status.startedAt ||
        m_trimmingVMIDs.contains(id))
        co_return;
    m_trimmingVMIDs.insert(id);
    const auto finished = atExit([this, id] { m_trimmingVMIDs.remove(id); });
    const auto lastWrite = [disk = machine->diskImagePath()] { return QFileInfo(disk).lastModified(); };
    // The modification time of the image file on the host tells when the guest last wrote, without
    // asking the guest.
    const QDateTime written = co_await Platform::inBackground(lastWrite);
    if (!isTrimDue(*status.startedAt, m_trimmed.value(id), written, QDateTime::currentDateTimeUtc())) co_return;
    // A failure is dropped, and the time is noted below all the same, so a guest that can't trim
    // isn't tried again for 20 minutes.
    co_await Platform::Failure::of(
        runUnlogged(id, {DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine->guestOS)}));
    // If the machine was restarted meanwhile, its start time differs and the trim belongs to the
    // earlier run. Noting it would put off the first trim of the new one.
    if (studio.status(id).startedAt == status.startedAt) m_trimmed.insert(id, QDateTime::currentDateTimeUtc());
}

// What a guest does to its own disk at the studio's request.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

Operation VMStudioGuests::growGuestRootPartition(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(machine.guestOS);
    const VMRuntimeStatus status = studio.status(id);
    if (status.state == VMRunState::running && status.guestIPAddress) {
        const QString size = QString::number(machine.diskSizeGB);
        co_await runToSuccess(
            id, {command},
            vexoText("Growing root partition & filesystem inside '" + machine.name + "' to " + size + " GB…",
                     "'" + machine.name + "' içindeki kök bölüm ve dosya sistemi " + size + " GB'a büyütülüyor…"));
        co_return {vexoText("The resize has run in '" + machine.name + "'. Guest SSH shows the size that it reached.",
                            "'" + machine.name + "' içinde genişletme çalıştı. Ulaşılan boyutu Misafir SSH gösterir.")};
    }
    studio.desktop.setClipboardText(command);
    co_return {
        vexoText("Copied guest partition resize command — paste it inside '" + machine.name + "' Terminal once booted.",
                 "Bölüm genişletme komutu panoya kopyalandı — VM açıldığında Terminal'e "
                 "yapıştırabilirsiniz.")};
}

// A guest that has its address doesn't answer to SSH yet. It gets a few minutes; after those, the next boot tries
// again.
QCoro::Task<> VMStudioGuests::growPartitionOnceReachable(QUuid id) {
    if (m_growingVMIDs.contains(id)) co_return;
    m_growingVMIDs.insert(id);
    const auto finished = atExit([this, id] { m_growingVMIDs.remove(id); });
    try {
        if (!co_await answersWithin(id, std::chrono::minutes(5))) co_return;
        const VMGuestOS system = studio.requireMachine(id).guestOS;
        const auto result =
            co_await runInGuest(id, {DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(system)});
        if (result.exitCode == VMGuestSSHExecEngine::noConnection) co_return;
        studio.updateMachine(id, [](VMMachineSpec& machine) { machine.pendingAutoGrowPartition = false; });
    } catch (const std::exception&) {
        // There is no way to run commands.
    }
}

Operation VMStudioGuests::trimGuestDiskNow(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const VMRuntimeStatus status = studio.status(id);
    if (!facts(status.state).isActive) co_return co_await studio.disks().compactPrimaryDisk(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine.guestOS);
    if (status.guestIPAddress) {
        co_await runToSuccess(
            id, {command},
            vexoText("Trimming deleted guest blocks inside '" + machine.name +
                         "' (`fstrim`) — host SSD space will be reclaimed on shutdown.",
                     "'" + machine.name +
                         "' içindeki silinmiş bloklar temizleniyor (`fstrim`) — ana makinenin SSD alanı "
                         "kapanışta geri kazanılacak."));
        co_return {vexoText("Trimmed the deleted blocks inside '" + machine.name + "' (`fstrim`).",
                            "'" + machine.name + "' içindeki silinmiş bloklar temizlendi (`fstrim`).")};
    }
    studio.desktop.setClipboardText(command);
    co_return {
        vexoText("Copied guest TRIM command — paste it inside '" + machine.name +
                     "' Terminal, then shut down to reclaim host SSD space.",
                 "TRIM komutu panoya kopyalandı — '" + machine.name +
                     "' Terminal'ine yapıştırın, ardından ana makinenin SSD alanını geri kazanmak için kapatın.")};
}

QCoro::Task<> VMStudioGuests::trimBeforeShutdown(QUuid id) {
    const auto machine = studio.machine(id);
    const VMRuntimeStatus status = studio.status(id);
    if (!machine || !machine->autoReclaimSSDOnShutdown || machine->guestOS != VMGuestOS::linux ||
        status.state != VMRunState::running || status.isBurnerSession || !status.guestIPAddress)
        co_return;
    const auto progress = studio.work().showProgress(
        vexoText("Running `fstrim` inside '" + machine->name + "' to release deleted blocks before shutting down…",
                 "'" + machine->name +
                     "' kapatılmadan önce silinen blokları serbest bırakmak için `fstrim` "
                     "çalıştırılıyor…"),
        id);
    auto trim = runUnlogged(id, {DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine->guestOS)});
    co_await Platform::Failure::of(Platform::withTimeout(std::move(trim), std::chrono::seconds(4)));
}

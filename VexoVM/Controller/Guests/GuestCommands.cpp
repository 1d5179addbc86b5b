// What is done inside running guests, over SSH.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

// Where a guest answers to SSH: at its own address, or at a port of this host that leads there.
static std::optional<Platform::GuestNetwork::Endpoint> sshEndpoint(const VMMachineSpec& machine,
                                                                   const VMRuntimeStatus& status) {
    if (status.guestIPAddress && !status.guestIPAddress->isEmpty())
        return Platform::GuestNetwork::Endpoint{*status.guestIPAddress, 22};
    for (const auto& rule : machine.portForwards)
        if (rule.enabled && rule.guestPort == 22)
            return Platform::GuestNetwork::Endpoint{QStringLiteral("127.0.0.1"), rule.hostPort};
    return {};
}

QCoro::Task<VMGuestExecResult> VMStudioGuests::runInGuest(QUuid id, QString command) {
    const auto machine = studio.machine(id);
    const auto endpoint = machine ? sshEndpoint(*machine, studio.status(id)) : std::nullopt;
    if (!endpoint)
        throw Platform::Error(vexoText("Guest IP not discovered yet. Boot the VM or add a Port 22 forward first.",
                                       "Misafir IP henüz alınmadı. Önce VM'i başlatın veya Port 22 yönlendirmesi "
                                       "ekleyin."));
    co_return co_await VMGuestSSHExecEngine::runCommand(endpoint->host, machine->sshUsername, endpoint->port, command);
}

void VMStudioGuests::logGuestCommand(const QUuid& id, const VMGuestExecResult& result) {
    guestExecLogs.set(id, (QList{result} + guestExecLogs.value(id)).mid(0, 30));
}

QCoro::Task<VMGuestExecResult> VMStudioGuests::runAndLog(QUuid id, QString command) {
    ++m_commandsRunning;
    isRunningGuestCommand = true;
    const auto ended = atExit([this] { isRunningGuestCommand = --m_commandsRunning > 0; });
    const VMGuestExecResult result = co_await runInGuest(id, command);
    logGuestCommand(id, result);
    co_return result;
}

// The text says what it does, meanwhile and afterwards.
Operation VMStudioGuests::runToSuccess(QUuid id, QString command, QString text) {
    const auto progress = studio.work().showProgress(text);
    const VMGuestExecResult result = co_await runAndLog(id, command);
    if (result.succeeded()) co_return {text};
    const QString code = QString::number(result.exitCode);
    throw Platform::Error(vexoText("The command in the guest failed with code " + code + ": ",
                                   "Misafirdeki komut " + code + " koduyla başarısız oldu: ") +
                          result.standardError.trimmed());
}

Operation VMStudioGuests::runGuestSSHCommand(QUuid id, QString command) {
    if (command.trimmed().isEmpty()) throw Declined();
    co_await runAndLog(id, command.trimmed());
    co_return {};
}

Operation VMStudioGuests::growGuestRootPartition(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(machine.guestOS);
    const VMRuntimeStatus status = studio.status(id);
    if (status.state == VMRunState::running && status.guestIPAddress) {
        const QString size = QString::number(machine.diskSizeGB);
        co_return co_await runToSuccess(
            id, command,
            vexoText("Growing root partition & filesystem inside '" + machine.name + "' to " + size + " GB…",
                     "'" + machine.name + "' içindeki kök bölüm ve dosya sistemi " + size + " GB'a büyütülüyor…"));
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
    constexpr qint32 noConnection = 255; // ssh's own
    if (m_growingVMIDs.contains(id)) co_return;
    m_growingVMIDs.insert(id);
    const auto finished = atExit([this, id] { m_growingVMIDs.remove(id); });
    const auto pause = std::chrono::seconds(15);
    for (int attempt = 0; attempt < 20; ++attempt) {
        const auto machine = studio.machine(id);
        if (!machine || studio.status(id).state != VMRunState::running) co_return;
        try {
            const VMGuestExecResult result =
                co_await runInGuest(id, DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(machine->guestOS));
            if (result.exitCode != noConnection) {
                logGuestCommand(id, result);
                studio.pendingAutoGrowPartitionVMIDs.remove(id);
                co_return;
            }
        } catch (const std::exception&) {
            co_return; // there is no way to run commands
        }
        co_await QCoro::sleepFor(pause);
    }
}

Operation VMStudioGuests::trimGuestDiskNow(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const VMRuntimeStatus status = studio.status(id);
    if (!facts(status.state).isActive) co_return co_await studio.compactPrimaryDisk(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine.guestOS);
    if (status.guestIPAddress)
        co_return co_await runToSuccess(
            id, command,
            vexoText("Trimming deleted guest blocks inside '" + machine.name +
                         "' (`fstrim`) — Mac SSD space will be reclaimed on shutdown.",
                     "'" + machine.name +
                         "' içindeki silinmiş bloklar temizleniyor (`fstrim`) — Mac SSD alanı "
                         "kapanışta geri kazanılacak."));
    studio.desktop.setClipboardText(command);
    co_return {vexoText("Copied guest TRIM command — paste it inside '" + machine.name +
                            "' Terminal, then shut down to reclaim Mac SSD space.",
                        "TRIM komutu panoya kopyalandı — '" + machine.name +
                            "' Terminal'ine yapıştırın, ardından Mac SSD alanını geri kazanmak için kapatın.")};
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
                     "çalıştırılıyor…"));
    auto trim = runInGuest(id, DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine->guestOS));
    co_await Platform::Failure::of(Platform::withTimeout(std::move(trim), std::chrono::seconds(4)));
}

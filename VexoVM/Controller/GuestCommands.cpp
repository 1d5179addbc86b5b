// What is done inside running guests, over SSH.
#include "VexoVM/Controller/Studio.h"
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

QCoro::Task<VMGuestExecResult> VMStudioViewModel::Private::runInGuest(QUuid id, QString command) {
    const auto alive = lifetime.token();
    const auto machine = studio.machine(id);
    // An unknown machine gives no endpoint either and ends in the same error. That is why the
    // machine can be dereferenced after the check.
    const auto endpoint = machine ? sshEndpoint(*machine, studio.status(id)) : std::nullopt;
    if (!endpoint)
        throw Platform::Error(vexoText("Guest IP not discovered yet. Boot the VM or add a Port 22 forward first.",
                                       "Misafir IP henüz alınmadı. Önce VM'i başlatın veya Port 22 yönlendirmesi "
                                       "ekleyin."));
    co_return co_await VMGuestSSHExecEngine::runCommand(endpoint->host, machine->sshUsername, endpoint->port, command);
}

void VMStudioViewModel::Private::logGuestCommand(const QUuid& id, const VMGuestExecResult& result) {
    // Newest first and at most 30 per machine: with 30 kept, the new result takes place 0 and the
    // oldest drops out.
    studio.guestExecLogs.set(id, (QList{result} + studio.guestExecLogs.value(id)).mid(0, 30));
}

// With a banner it says first what it does, and afterwards only what went wrong.
QCoro::Task<> VMStudioViewModel::Private::runInGuestAndTell(QUuid id, QString command, std::optional<QString> banner) {
    const auto alive = lifetime.token();
    studio.errorBanner = std::nullopt;
    if (banner) studio.statusBanner = banner;
    // A count, since commands for several machines can overlap. With two running, the first to end
    // brings it to 1 and the flag stays on; the second brings it to 0 and turns it off.
    ++guestCommandsRunning;
    studio.isRunningGuestCommand = true;
    std::optional<QString> problem;
    try {
        const VMGuestExecResult result = co_await runInGuest(id, command);
        if (!alive) co_return;
        logGuestCommand(id, result);
        // Without a banner a failing exit code is no error here, as the logged result already
        // carries it. Exceptions are reported in both cases.
        if (banner && !result.succeeded()) {
            const QString code = QString::number(result.exitCode);
            problem = vexoText("The command in the guest failed with code " + code + ": ",
                               "Misafirdeki komut " + code + " koduyla başarısız oldu: ") +
                      result.standardError.trimmed();
        }
    } catch (const std::exception& error) {
        problem = Platform::errorText(error);
    }
    // Needed after the catch as well, since the studio may have ended before the exception
    // arrived.
    if (!alive) co_return;
    studio.isRunningGuestCommand = --guestCommandsRunning > 0;
    if (!problem) co_return;
    // Withdraws the progress text only if it is still the one set here; a banner that something
    // else has shown meanwhile stays.
    if (*studio.statusBanner == banner) studio.statusBanner = std::nullopt;
    studio.errorBanner = problem;
}

void VMStudioViewModel::runGuestSSHCommand(const QUuid& id, const QString& command) {
    // Blank input does nothing. Otherwise the command runs detached: the caller doesn't wait, and
    // errors reach the person through the error banner.
    if (const QString wanted = command.trimmed(); !wanted.isEmpty())
        Platform::spawn(m->runInGuestAndTell(id, wanted, {}));
}

void VMStudioViewModel::growGuestRootPartition(const QUuid& id) {
    const auto machine = this->machine(id);
    if (!machine) return;
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(machine->guestOS);
    const VMRuntimeStatus status = this->status(id);
    // Runs directly only when the guest has its own address. A machine reachable just through a
    // forwarded port gets the command on the clipboard instead.
    if (status.state == VMRunState::running && status.guestIPAddress) {
        const QString size = QString::number(machine->diskSizeGB);
        Platform::spawn(m->runInGuestAndTell(
            id, command,
            vexoText("Growing root partition & filesystem inside '" + machine->name + "' to " + size + " GB…",
                     "'" + machine->name + "' içindeki kök bölüm ve dosya sistemi " + size + " GB'a büyütülüyor…")));
        return;
    }
    desktop.setClipboardText(command);
    statusBanner = vexoText("Copied guest partition resize command — paste it inside '" + machine->name +
                                "' Terminal once booted.",
                            "Bölüm genişletme komutu panoya kopyalandı — VM açıldığında Terminal'e "
                            "yapıştırabilirsiniz.");
}

// A guest that has its address doesn't answer to SSH yet. It gets a few minutes; after those, the next boot tries
// again.
QCoro::Task<> VMStudioViewModel::Private::growPartitionOnceReachable(QUuid id) {
    constexpr qint32 noConnection = 255; // ssh's own
    const auto alive = lifetime.token();
    // Keeps a second loop from starting for the same machine. The mark is set before the first
    // wait, so no other call can slip in between.
    if (growingVMIDs.contains(id)) co_return;
    growingVMIDs.insert(id);
    // Runs on every way out of the loop. If the studio has gone by then, the set has gone with it,
    // hence the check of the token.
    const auto finished = qScopeGuard([this, alive, id] {
        if (alive) growingVMIDs.remove(id);
    });
    const auto pause = std::chrono::seconds(15);
    // 20 attempts with 15 seconds after each make 5 minutes of pauses, plus the time that the
    // attempts themselves take.
    for (int attempt = 0; attempt < 20; ++attempt) {
        // Looked up anew in each round, because the machine may be removed or stopped during a
        // pause. Leaving here keeps the pending mark for a later boot.
        const auto machine = studio.machine(id);
        if (!machine || studio.status(id).state != VMRunState::running) co_return;
        try {
            const VMGuestExecResult result =
                co_await runInGuest(id, DiskAndAPFSSnapshotEngine::renderGuestGrowPartitionCommand(machine->guestOS));
            if (!alive) co_return;
            // Any other code means that the guest was reached and the command ran, even if it
            // failed. It is logged and the pending mark removed, so a failing resize isn't
            // repeated at each boot.
            if (result.exitCode != noConnection) {
                logGuestCommand(id, result);
                studio.pendingAutoGrowPartitionVMIDs.remove(id);
                co_return;
            }
        } catch (const std::exception&) {
            co_return; // there is no way to run commands
        }
        co_await QCoro::sleepFor(pause);
        if (!alive) co_return;
    }
}

void VMStudioViewModel::trimGuestDiskNow(const QUuid& id) {
    const auto machine = this->machine(id);
    if (!machine) return;
    const VMRuntimeStatus status = this->status(id);
    // A guest at rest can't trim anything, but its disk image can be compacted right away.
    if (!facts(status.state).isActive) return compactPrimaryDisk(id);
    const QString command = DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine->guestOS);
    if (status.guestIPAddress) {
        Platform::spawn(
            m->runInGuestAndTell(id, command,
                                 vexoText("Trimming deleted guest blocks inside '" + machine->name +
                                              "' (`fstrim`) — Mac SSD space will be reclaimed on shutdown.",
                                          "'" + machine->name +
                                              "' içindeki silinmiş bloklar temizleniyor (`fstrim`) — Mac SSD alanı "
                                              "kapanışta geri kazanılacak.")));
        return;
    }
    // With no address to connect to, the person is left to run the command inside the guest.
    desktop.setClipboardText(command);
    statusBanner = vexoText("Copied guest TRIM command — paste it inside '" + machine->name +
                                "' Terminal, then shut down to reclaim Mac SSD space.",
                            "TRIM komutu panoya kopyalandı — '" + machine->name +
                                "' Terminal'ine yapıştırın, ardından Mac SSD alanını geri kazanmak için kapatın.");
}

// What the engines report, and what follows from it.
#include "VexoVM/Controller/Studio.h"

// Both engines report to the same functions, so nothing behind them knows which engine runs a
// machine. The callbacks hold a bare this and must not be called once it is gone.
void VMStudioViewModel::Private::listenToEngines() {
    const auto machineReports = [this](const QUuid& id, const VMRuntimeStatus& status) { machineReported(id, status); };
    // Each report replaces the text kept for the machine; nothing is appended here.
    const auto serialText = [this](const QUuid& id, const QString& text) { studio.serialBuffers.set(id, text); };
    studio.runtimeController.onStatusChange = studio.qemuEngine.onStatusChange = machineReports;
    studio.runtimeController.onSerialOutput = studio.qemuEngine.onSerialOutput = serialText;

    studio.runtimeController.onGuestAddress = [this](const QUuid& id, const QString& address) {
        guestHasAddress(id, address);
        publishPortForwards(); // they begin with it
    };

    studio.downloader.onJobUpdated = [this](const VMDownloadJob& job) { downloadReported(job); };

    auto& bridge = studio.guestDropBridge;
    bridge.onAgentPresenceChanged = [this](const QUuid& id, bool connected) {
        if (connected)
            studio.connectedGuestToolsVMIDs.insert(id);
        else
            studio.connectedGuestToolsVMIDs.remove(id);
    };
    bridge.onFileReceivedFromGuest = [this](const QUuid& id, const QString& path) { fileReceived(id, path); };
    // The bridge asks anew each time and the receiving side below checks for itself, so switching
    // the setting off works without reconnecting the guest.
    bridge.sharesClipboard = [this](const QUuid& id) { return sharesClipboard(id); };
    bridge.onGuestClipboardReceived = [this](const QUuid& id, const QString& text) {
        if (sharesClipboard(id)) clipboard.putFromGuest(text);
    };
}

void VMStudioViewModel::Private::machineReported(const QUuid& id, VMRuntimeStatus status) {
    // Has to be read before the new status is set: machineCameToRest needs the old state to see
    // whether the machine was active until now.
    const VMRuntimeStatus before = studio.runtimeStatuses.value(id);
    // A running machine with a known address keeps it when a later report brings none. A report of
    // starting drops it, as the guest may come up with another.
    const bool isActive = facts(status.state).isActive;
    // Found out here, not by the engines.
    if (isActive && status.state != VMRunState::starting && !status.guestIPAddress)
        status.guestIPAddress = before.guestIPAddress;
    studio.runtimeStatuses.set(id, status);
    // States other than these three leave the mark alone, so a hibernated machine that is starting
    // keeps it until it runs.
    if (status.state == VMRunState::hibernated) studio.hibernatedVMIDs.insert(id);
    if (status.state == VMRunState::stopped || status.state == VMRunState::running) studio.hibernatedVMIDs.remove(id);
    // A report without a message leaves an earlier error on display.
    if (status.lastErrorMessage && !status.lastErrorMessage->isEmpty()) studio.errorBanner = status.lastErrorMessage;
    // Comes after the new status is set, because it reads that status and the count of running
    // machines.
    if (!isActive) machineCameToRest(id, before);
    studio.publishTelemetry();
}

void VMStudioViewModel::Private::guestHasAddress(const QUuid& id, const QString& address) {
    // The status is a copy and has to be set again to be published. An address that arrives after
    // the machine has stopped is dropped, so that it doesn't stick to a machine at rest.
    VMRuntimeStatus status = studio.status(id);
    if (!facts(status.state).isActive || status.guestIPAddress == address) return; // stopped meanwhile, or known
    status.guestIPAddress = address;
    studio.runtimeStatuses.set(id, status);
    if (studio.pendingAutoGrowPartitionVMIDs.contains(id)) Platform::spawn(growPartitionOnceReachable(id));
}

void VMStudioViewModel::Private::machineCameToRest(const QUuid& id, const VMRuntimeStatus& before) {
    if (studio.onCloseConsoleWindow) studio.onCloseConsoleWindow(id);
    studio.connectedGuestToolsVMIDs.remove(id);
    studio.portForwardMetrics.remove(id);
    // The bridge serves all machines, so it stops only when the last one has.
    if (studio.runningCount() == 0) studio.guestDropBridge.stop();
    studio.refreshDiskAndHibernationCache();
    // Only the step from active to stopped starts compacting. Running to hibernated doesn't, nor
    // does a second report of stopped, since the state before it was already at rest. Burner
    // sessions are left out too.
    const bool wasShutDown = studio.runtimeStatuses.value(id).state == VMRunState::stopped;
    if (wasShutDown && facts(before.state).isActive && !before.isBurnerSession)
        Platform::spawn(compactAfterShutdown(id));
}

void VMStudioViewModel::Private::downloadReported(const VMDownloadJob& job) {
    QList<VMDownloadJob> jobs = *studio.downloadJobs;
    // A known job is replaced where it stands, so the list doesn't jump with each report of
    // progress; a new one goes to the top.
    const auto known = std::ranges::find(jobs, job.id, &VMDownloadJob::id);
    if (known == jobs.end())
        jobs.prepend(job);
    else
        *known = job;
    studio.downloadJobs = jobs;

    // Progress alone ends here, with only the list updated. If a job is completed, an error
    // message it carries isn't shown.
    if (job.isCompleted) {
        studio.refreshCachedImages();
        const QString name = QFileInfo(job.destinationPath).fileName();
        studio.statusBanner = vexoText("Downloaded " + name + " cleanly!", name + " sorunsuz indirildi!");
    } else if (job.errorMessage) {
        studio.errorBanner = job.errorMessage;
    }
}

void VMStudioViewModel::Private::fileReceived(const QUuid& id, const QString& path) {
    studio.lastReceivedFileByVM.set(id, path);
    const auto machine = studio.machine(id);
    const QString name = machine ? machine->name : QStringLiteral("VM");
    // Only the last folder of the path is kept: for /home/me/Downloads/Drop/a.txt the banner names
    // a.txt and ~/Downloads/Drop/.
    const QString file = QFileInfo(path).fileName(), folder = QFileInfo(path).dir().dirName();
    studio.statusBanner = vexoText("Received '" + file + "' from '" + name + "' → ~/Downloads/" + folder + "/",
                                   "'" + name + "' makinesinden '" + file + "' alındı → ~/Downloads/" + folder + "/");
    studio.desktop.notify(
        QStringLiteral("VexoVM · ") + name,
        vexoText("Received '" + file + "' into Mac Downloads.", "'" + file + "' Mac İndirilenler klasörüne alındı."));
}

bool VMStudioViewModel::Private::sharesClipboard(const QUuid& id) const {
    // A machine that is no longer in the list shares nothing, even if its guest is still
    // connected.
    const auto machine = studio.machine(id);
    return machine && machine->enableClipboardSync;
}

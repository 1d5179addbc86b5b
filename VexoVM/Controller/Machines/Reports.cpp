// What the engines report, and what follows from it.
#include "VexoVM/Controller/Studio.h"

void VMStudioViewModel::Private::listenToEngines() {
    const auto machineReports = [this](const QUuid& id, const VMRuntimeStatus& status) { machineReported(id, status); };
    const auto serialText = [this](const QUuid& id, const QString& text) { studio.serialBuffers.set(id, text); };
    studio.runtimeController.onStatusChange = studio.qemuEngine.onStatusChange = machineReports;
    studio.runtimeController.onSerialOutput = studio.qemuEngine.onSerialOutput = serialText;

    studio.runtimeController.onGuestAddress = [this](const QUuid& id, const QString& address) {
        guestHasAddress(id, address);
        publishPortForwards(); // they begin with it
    };
}

void VMStudioViewModel::Private::machineReported(const QUuid& id, VMRuntimeStatus status) {
    const VMRuntimeStatus before = studio.runtimeStatuses.value(id);
    const bool isActive = facts(status.state).isActive;
    // Found out here, not by the engines.
    if (isActive && status.state != VMRunState::starting && !status.guestIPAddress)
        status.guestIPAddress = before.guestIPAddress;
    studio.runtimeStatuses.set(id, status);
    if (status.state == VMRunState::hibernated) studio.hibernatedVMIDs.insert(id);
    if (status.state == VMRunState::stopped || status.state == VMRunState::running) studio.hibernatedVMIDs.remove(id);
    if (status.lastErrorMessage && !status.lastErrorMessage->isEmpty()) studio.warn(*status.lastErrorMessage);
    studio.events.statusChanged.post(id, before);
    if (!isActive) machineCameToRest(id, before);
    studio.publishTelemetry();
}

void VMStudioViewModel::Private::guestHasAddress(const QUuid& id, const QString& address) {
    VMRuntimeStatus status = studio.status(id);
    if (!facts(status.state).isActive || status.guestIPAddress == address) return; // stopped meanwhile, or known
    status.guestIPAddress = address;
    studio.runtimeStatuses.set(id, status);
    studio.events.guestHasAddress.post(id, address);
}

void VMStudioViewModel::Private::machineCameToRest(const QUuid& id, const VMRuntimeStatus& before) {
    if (studio.onCloseConsoleWindow) studio.onCloseConsoleWindow(id);
    studio.portForwardMetrics.remove(id);
    studio.events.machineCameToRest.post(id, before);
    studio.refreshDiskAndHibernationCache();
    const bool wasShutDown = studio.runtimeStatuses.value(id).state == VMRunState::stopped;
    if (wasShutDown && facts(before.state).isActive && !before.isBurnerSession)
        Platform::spawn(compactAfterShutdown(id));
}

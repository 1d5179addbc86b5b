#include "VexoVM/Controller/Machines/VMRunStates.h"
#include <algorithm>

VMRuntimeStatus VMRunStates::of(const QUuid& id) const {
    VMRuntimeStatus status = m_reports.value(id);
    // Off, or hibernated: its files decide, which also change without a run.
    if (status.state == VMRunState::stopped || status.state == VMRunState::hibernated)
        status.state = hasSavedMemory(id) ? VMRunState::hibernated : VMRunState::stopped;
    // A start that failed has left the memory as it was, and other hardware would spoil it.
    if (status.state == VMRunState::error && hasSavedMemory(id)) status.state = VMRunState::hibernated;
    if (!facts(status.state).isActive && isStartAsked(id)) status = withoutEngine(id);
    if (status.state == VMRunState::hibernated && !status.consoleStatusMessage)
        status.consoleStatusMessage = "Hibernated RAM state ready";
    return status;
}

VMRuntimeStatus VMRunStates::withoutEngine(const QUuid& id) const {
    if (!isStartAsked(id)) return {};
    return {.state = VMRunState::starting, .isBurnerSession = m_asked.value(id)};
}

int VMRunStates::runningCount() const {
    return int(std::ranges::count_if(m_reports.all(), [](const auto& status) { return facts(status.state).staysUp; }));
}

VMRuntimeStatus VMRunStates::engineReported(const QUuid& id, VMRuntimeStatus status) {
    const VMRuntimeStatus before = m_reports.value(id);
    // Found out here, not by the engines.
    if (facts(status.state).isActive && status.state != VMRunState::starting && !status.guestIPAddress)
        status.guestIPAddress = before.guestIPAddress;
    if (status.state == VMRunState::paused && before.state == VMRunState::paused && !status.lastErrorMessage)
        status.lastErrorMessage = before.lastErrorMessage; // it still stands still, and for that reason
    m_reports.set(id, status);
    if (status.isBurnerSession || before.isBurnerSession) return before; // runs on a copy: the memory stays
    if (status.state == VMRunState::hibernated) filesSay(id, true);
    if (status.state == VMRunState::stopped || status.state == VMRunState::running) filesSay(id, false);
    return before;
}

void VMRunStates::guestHasAddress(const QUuid& id, const QString& address) {
    VMRuntimeStatus status = reported(id); // not of(): a start that is given up would leave its state
    status.guestIPAddress = address;
    m_reports.set(id, status);
}

void VMRunStates::filesSay(const QUuid& id, bool hasMemory) {
    if (hasMemory)
        m_withMemory.insert(id);
    else
        m_withMemory.remove(id);
}

void VMRunStates::filesSay(const QSet<QUuid>& withMemory) { m_withMemory.setAll(withMemory); }

void VMRunStates::filesChanged(const QUuid& id, bool hasMemory) {
    filesSay(id, hasMemory);
    m_reports.set(id, {.state = hasMemory ? VMRunState::hibernated : VMRunState::stopped});
}

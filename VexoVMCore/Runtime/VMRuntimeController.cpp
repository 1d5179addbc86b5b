#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include "VexoVMCore/Runtime/ActiveSession.h"
#include "VexoVMCore/Runtime/VZConfigError.h"

using namespace Platform;
using namespace Qt::StringLiterals;

VMRuntimeController::VMRuntimeController()
    : portForwardEngine(GuestNetwork::reach)
    , m(std::make_shared<Private>(this)) {}

VMRuntimeController::~VMRuntimeController() {
    m->owner = nullptr;
    for (const auto& session : std::as_const(m->sessions)) {
        session->stop.request_stop();
        if (session->virtualMachine) spawn(session->virtualMachine->stop());
    }
}

std::shared_ptr<VMRuntimeController::ActiveSession> VMRuntimeController::Private::running(const QUuid& vmID) const {
    const Session session = sessions.value(vmID);
    if (!session || session->isStarting || session->virtualMachine->state() == ActiveSession::State::stopped)
        throw VZConfigError::invalidConfiguration(u"VM is not running."_s);
    return session;
}

void VMRuntimeController::Private::report(const ActiveSession& session, const VMRuntimeStatus& status) const {
    const QUuid& id = session.specSnapshot.id;
    if (owner && owner->onStatusChange && sessions.value(id).get() == &session) owner->onStatusChange(id, status);
}
void VMRuntimeController::Private::report(const ActiveSession& session, const QString& message) const {
    report(session, session.status(message));
}

std::shared_ptr<VirtualMachine> VMRuntimeController::virtualMachine(const QUuid& vmID) const {
    const auto session = m->sessions.value(vmID);
    return session ? session->virtualMachine : nullptr;
}
bool VMRuntimeController::isRunning(const QUuid& vmID) const { return m->sessions.contains(vmID); }
int VMRuntimeController::runningCount() const { return int(m->sessions.size()); }
QList<QUuid> VMRuntimeController::activeVMIDs() const { return m->sessions.keys(); }

QCoro::Task<> VMRuntimeController::start(VMMachineSpec machine, StartOptions options) {
    auto session = m->sessions.value(machine.id);
    if (session && session->options.burner != options.burner) throw VMMachineBusy(VMMachineClaim::Use::running);
    if (!session) {
        session = std::make_shared<ActiveSession>();
        session->specSnapshot = machine;
        session->options = options;
        session->portForwards = machine.portForwards;
        session->networkConditionProfile = machine.networkConditionProfile;
        session->started.start();
        session->ended.start();
        m->sessions.insert(machine.id, session);
        spawn(Private::run(m, session));
    }
    co_await session->started.future();
}

QCoro::Task<> VMRuntimeController::pause(QUuid vmID) {
    const auto virtualMachine = m->running(vmID)->virtualMachine;
    if (virtualMachine->canPause()) co_await virtualMachine->pause();
}

QCoro::Task<> VMRuntimeController::resume(QUuid vmID) {
    const auto virtualMachine = m->running(vmID)->virtualMachine;
    if (virtualMachine->canResume()) co_await virtualMachine->resume();
}

QCoro::Task<> VMRuntimeController::hibernate(QUuid vmID) {
    const auto m = this->m;
    const auto session = m->running(vmID);
    const auto virtualMachine = session->virtualMachine;
    if (session->options.burner)
        throw VZConfigError::invalidConfiguration(u"Burner sandboxes are disposable and cannot be hibernated."_s);
    if (!virtualMachine->canPause() && !virtualMachine->canResume())
        throw VZConfigError::invalidConfiguration(u"The VM is busy and can't be hibernated now."_s);
    session->isHibernating = true;
    m->report(*session, u"Saving full VM RAM state to disk…"_s);
    const Failure failure = co_await Failure::of(virtualMachine->saveState(session->specSnapshot.savedStatePath()));
    if (failure) {
        session->isHibernating = false;
        // The guest goes on as before, unless it has ended.
        m->virtualMachineChanged(*session, virtualMachine->state());
        failure.rethrow();
    }
    session->isHibernated = true;
    co_await virtualMachine->stop();
    co_await session->ended.future();
}

QCoro::Task<> VMRuntimeController::requestGracefulShutdown(QUuid vmID) {
    const auto m = this->m;
    const auto session = m->running(vmID);
    if (!session->virtualMachine->canRequestStop()) co_return;
    co_await session->virtualMachine->requestStop();
    if (session->virtualMachine->state() != ActiveSession::State::running) co_return; // a quick guest
    session->isShuttingDown = true;
    m->report(*session, u"Shutting down gracefully…"_s);
}

QCoro::Task<> VMRuntimeController::forceStop(QUuid vmID) {
    const auto session = m->sessions.value(vmID);
    if (!session) co_return;
    session->stop.request_stop();
    if (session->virtualMachine) co_await session->virtualMachine->stop();
    co_await session->ended.future();
}

QCoro::Task<> VMRuntimeController::pauseAllRunningForHostSleep() {
    std::vector<QCoro::Task<>> pauses; // all at once: the host doesn't wait
    for (const QUuid& id : activeVMIDs()) pauses.push_back(pause(id));
    for (auto& pause : pauses) co_await Failure::of(std::move(pause));
}

QCoro::Task<> VMRuntimeController::stopAllForTermination(bool hibernateFirst) {
    const auto m = this->m;
    std::vector<QCoro::Task<>> ends; // all at once: a guest takes seconds to let go of its shared folders
    for (const QUuid& id : activeVMIDs()) ends.push_back(m->end(id, hibernateFirst));
    for (auto& end : ends) co_await std::move(end);
    if (m->owner) portForwardEngine.stopAllVMs();
}

QCoro::Task<> VMRuntimeController::Private::end(QUuid vmID, bool hibernateFirst) {
    const auto self = shared_from_this();
    if (hibernateFirst) co_await Failure::of(owner->hibernate(vmID));
    if (owner) co_await Failure::of(owner->forceStop(vmID)); // what runs still
}

QString VMRuntimeController::serialOutput(const QUuid& vmID) const {
    const auto session = m->sessions.value(vmID);
    return session && session->serialBridge ? session->serialBridge->currentOutput() : QString();
}
void VMRuntimeController::sendSerialLine(const QUuid& vmID, const QString& line) {
    const auto session = m->sessions.value(vmID);
    if (session && session->serialBridge) session->serialBridge->sendLine(line);
}
void VMRuntimeController::sendSerialCtrlC(const QUuid& vmID) {
    const auto session = m->sessions.value(vmID);
    if (session && session->serialBridge) session->serialBridge->sendCtrlC();
}
void VMRuntimeController::clearSerialOutput(const QUuid& vmID) {
    const auto session = m->sessions.value(vmID);
    if (session && session->serialBridge) session->serialBridge->clearOutput();
}

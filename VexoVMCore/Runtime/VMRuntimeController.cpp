// Stands in until the runtime is built, and then goes: no machine runs, and every operation says so.
#include "VexoVMCore/Runtime/VMRuntimeController.h"

struct VMRuntimeController::Private {};
static QCoro::Task<Platform::GuestNetwork::Endpoint> directly(QString address, quint16 port) {
    co_return Platform::GuestNetwork::Endpoint{address, port};
}
VMRuntimeController::VMRuntimeController() : portForwardEngine(directly) {}
VMRuntimeController::~VMRuntimeController() = default;

template<class T = void> static QCoro::Task<T> notAvailableYet() {
    throw Platform::Error(QStringLiteral("Running machines isn't available yet."));
    co_return T();
}

std::shared_ptr<Platform::VirtualMachine> VMRuntimeController::virtualMachine(const QUuid&) const { return {}; }
bool VMRuntimeController::isRunning(const QUuid&) const { return false; }
int VMRuntimeController::runningCount() const { return 0; }
QList<QUuid> VMRuntimeController::activeVMIDs() const { return {}; }
QCoro::Task<> VMRuntimeController::start(VMMachineSpec, StartOptions) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::hibernate(QUuid) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::pause(QUuid) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::resume(QUuid) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::requestGracefulShutdown(QUuid) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::forceStop(QUuid) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::attachHotPlugISO(QUuid, QString) { return notAvailableYet(); }
QCoro::Task<> VMRuntimeController::detachHotPlugISO(QUuid) { return notAvailableYet(); }
QString VMRuntimeController::serialOutput(const QUuid&) const { return {}; }
void VMRuntimeController::sendSerialLine(const QUuid&, const QString&) {}
void VMRuntimeController::sendSerialCtrlC(const QUuid&) {}
void VMRuntimeController::clearSerialOutput(const QUuid&) {}
void VMRuntimeController::syncPortForwards(const VMMachineSpec&) {}
QCoro::Task<int> VMRuntimeController::hotSyncSharedFolders(VMMachineSpec) { return notAvailableYet<int>(); }
QCoro::Task<qint64> VMRuntimeController::setLiveMemoryBalloon(QUuid, qint64) { return notAvailableYet<qint64>(); }
QCoro::Task<QString> VMRuntimeController::reconfigureLiveDisplay(QUuid, qint64, qint64, bool) {
    return notAvailableYet<QString>();
}
QCoro::Task<int> VMRuntimeController::reclaimIdleRAMUnderHostPressure(double) { co_return 0; }
QCoro::Task<QHash<QUuid, QString>> VMRuntimeController::refreshGuestIPAddresses(QList<VMMachineSpec>) {
    co_return QHash<QUuid, QString>();
}
QCoro::Task<> VMRuntimeController::pauseAllRunningForHostSleep() { co_return; }
QCoro::Task<> VMRuntimeController::stopAllForTermination(bool) { co_return; }

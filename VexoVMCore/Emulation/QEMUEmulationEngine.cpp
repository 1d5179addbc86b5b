#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Emulation/QEMUSession.h"

VMEngine::Session QEMUEmulationEngine::makeSession(const VMMachineSpec& machine, StartOptions options) {
    const auto program = locateQEMUX86Binary();
    if (!program) throw QEMUEngineError::qemuNotInstalled(machine.architecture);
    return std::make_shared<QEMUSession>(machine, options, *program);
}

template<class T = void> static QCoro::Task<T> refuse(const char* reason) {
    throw QEMUEngineError::unsupported(QString::fromLatin1(reason));
    co_await std::suspend_never(); // a task, so that whoever awaits it gets the refusal
}

QCoro::Task<> QEMUEmulationEngine::hibernate(QUuid) { return refuse("can't be hibernated."); }

QCoro::Task<> QEMUEmulationEngine::attachHotPlugISO(QUuid, QString) {
    return refuse("can't take a disc while they run.");
}

QCoro::Task<> QEMUEmulationEngine::detachHotPlugISO(QUuid) { return refuse("can't eject a disc while they run."); }

QCoro::Task<qint64> QEMUEmulationEngine::setLiveMemoryBalloon(QUuid, qint64) {
    return refuse<qint64>("can't change their memory while they run.");
}

QCoro::Task<int> QEMUEmulationEngine::hotSyncSharedFolders(VMMachineSpec) {
    return refuse<int>("get their shared folder when they start.");
}

QCoro::Task<QString> QEMUEmulationEngine::reconfigureLiveDisplay(QUuid, qint64, qint64, bool) {
    return refuse<QString>("size their display in their own window.");
}

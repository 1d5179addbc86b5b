#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Emulation/QEMUSession.h"

VMEngine::Session QEMUEmulationEngine::makeSession(const VMMachineSpec& machine, StartOptions options) {
    const auto program = locateQEMUX86Binary();
    if (!program) throw QEMUEngineError::qemuNotInstalled(machine.architecture);
    return std::make_shared<QEMUSession>(machine, options, *program);
}

template<class T = void> static QCoro::Task<T> refuse(QString reason) {
    throw QEMUEngineError::unsupported(reason);
    co_await std::suspend_never(); // a task, so that whoever awaits it gets the refusal
}

QCoro::Task<> QEMUEmulationEngine::hibernate(QUuid, bool) {
    return refuse(vexoText("VMs with a legacy BIOS can't be hibernated.", "Eski BIOS'lu VM'ler hazırda bekletilemez."));
}

QCoro::Task<> QEMUEmulationEngine::attachHotPlugISO(QUuid, QString, Disc) {
    return refuse(vexoText("VMs with a legacy BIOS can't take a disc while they run.",
                           "Eski BIOS'lu VM'ler çalışırken disk alamaz."));
}

QCoro::Task<> QEMUEmulationEngine::detachHotPlugISO(QUuid) {
    return refuse(vexoText("VMs with a legacy BIOS can't eject a disc while they run.",
                           "Eski BIOS'lu VM'ler çalışırken disk çıkaramaz."));
}

QCoro::Task<qint64> QEMUEmulationEngine::setLiveMemoryBalloon(QUuid, qint64) {
    return refuse<qint64>(vexoText("VMs with a legacy BIOS can't change their memory while they run.",
                                   "Eski BIOS'lu VM'ler çalışırken belleğini değiştiremez."));
}

QCoro::Task<int> QEMUEmulationEngine::hotSyncSharedFolders(VMMachineSpec) {
    return refuse<int>(vexoText("VMs with a legacy BIOS get their shared folder when they start.",
                                "Eski BIOS'lu VM'ler paylaşılan klasörünü başlarken alır."));
}

QCoro::Task<QString> QEMUEmulationEngine::reconfigureLiveDisplay(QUuid, qint64, qint64, bool) {
    return refuse<QString>(vexoText("VMs with a legacy BIOS size their display in their own window.",
                                    "Eski BIOS'lu VM'ler ekranını kendi penceresinde boyutlandırır."));
}

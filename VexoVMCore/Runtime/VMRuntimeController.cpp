#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include "Platform/Virtualization/Firmware.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include "VexoVMCore/Runtime/ActiveSession.h"
#include "VexoVMCore/Runtime/QEMUEngineError.h"
#include "VexoVMCore/Runtime/VZConfigError.h"

using namespace Platform;
using namespace Qt::StringLiterals;

VMRuntimeController::VMRuntimeController() : VMEngine(portForwardEngine), portForwardEngine(GuestNetwork::reach) {}

VMAbilities VMRuntimeController::abilities() const {
    return {.hibernate = true, .hotPlug = true, .balloon = true, .liveShares = true, .consoleWindow = true};
}

VMEngine::Session VMRuntimeController::makeSession(const VMMachineSpec& machine, StartOptions options) {
    const GuestArchitecture architecture = MachineNetwork::guestArchitecture(machine);
    const bool needsUEFI =
        machine.bootMode != VMBootMode::directLinuxKernel && machine.bootMode != VMBootMode::studioBIOS;
    if (QEMUPackages::program(architecture).isEmpty() || (needsUEFI && !Firmware::isInstalled(architecture)))
        throw QEMUEngineError::qemuNotInstalled(machine.architecture);
    return std::make_shared<ActiveSession>(machine, options);
}

std::shared_ptr<VMRuntimeController::ActiveSession> VMRuntimeController::active(const QUuid& vmID) const {
    return std::static_pointer_cast<ActiveSession>(session(vmID));
}

std::shared_ptr<VMRuntimeController::ActiveSession> VMRuntimeController::running(const QUuid& vmID) const {
    const auto session = active(vmID);
    if (!session || !session->isUp())
        throw VZConfigError::invalidConfiguration(vexoText("VM is not running.", "VM çalışmıyor."));
    return session;
}

std::shared_ptr<VirtualMachine> VMRuntimeController::virtualMachine(const QUuid& vmID) const {
    const auto session = active(vmID);
    return session ? session->virtualMachine() : nullptr;
}

static QString filesAreOpen(const QString& machine) {
    return vexoText("'{0}' has files open in its shared folders, which hibernating would cut off. Close them in the "
                    "guest and try again.",
                    "'{0}' paylaşılan klasörlerinde açık dosyalar tutuyor; hazırda bekletmek onları keser. Misafirde "
                    "kapatıp yeniden deneyin.",
                    {machine});
}

QCoro::Task<> VMRuntimeController::hibernate(QUuid vmID, bool mayCutFilesOff) {
    const auto session = running(vmID);
    if (session->options.burner)
        throw VZConfigError::invalidConfiguration(vexoText("Burner sandboxes are disposable and cannot be hibernated.",
                                                           "Tek kullanımlık makineler hazırda bekletilemez."));
    if (!mayCutFilesOff && session->hasSharedFilesOpen())
        throw VMSharedFilesOpen(filesAreOpen(session->specSnapshot.name));
    co_await session->hibernate();
}

QCoro::Task<> VMRuntimeController::attachHotPlugISO(QUuid vmID, QString path, Disc kind) {
    const auto session = running(vmID);
    co_await session->attachImage(path, kind);
}

QCoro::Task<> VMRuntimeController::detachHotPlugISO(QUuid vmID) {
    const auto session = running(vmID);
    co_await session->detachImage();
}

QCoro::Task<qint64> VMRuntimeController::setLiveMemoryBalloon(QUuid vmID, qint64 targetMB) {
    const auto session = running(vmID);
    co_return co_await session->setMemoryTarget(targetMB);
}

QCoro::Task<int> VMRuntimeController::hotSyncSharedFolders(VMMachineSpec machine) {
    const auto starting = active(machine.id);
    const auto session = starting ? starting : running(machine.id);
    co_return co_await session->share(machine.sharedFolders);
}

QCoro::Task<QString> VMRuntimeController::reconfigureLiveDisplay(QUuid vmID, qint64 width, qint64 height,
                                                                 bool retinaHiDPI) {
    const auto session = running(vmID);
    co_return co_await session->resizeDisplay(width, height, retinaHiDPI);
}

static constexpr std::chrono::seconds briefly(3); // what the others wait for one

QCoro::Task<int> VMRuntimeController::reclaimIdleRAMUnderHostPressure(double targetFraction) {
    // All at once, and not for long: a guest can keep its QEMU from ever answering.
    std::vector<QCoro::Task<Failure>> requests;
    for (const QUuid& id : activeVMIDs()) {
        const auto session = active(id);
        const auto target = session && session->isUp() ? session->lowerMemoryTarget(targetFraction) : std::nullopt;
        if (target) requests.push_back(Failure::of(withTimeout(setLiveMemoryBalloon(id, *target), briefly)));
    }
    int count = 0;
    for (auto& request : requests)
        if (!co_await request) ++count;
    co_return count;
}

QCoro::Task<> VMRuntimeController::pauseAllRunningForHostSleep() {
    std::vector<QCoro::Task<Failure>> pauses; // all at once: the host doesn't wait
    // One that is still pausing since an earlier sleep, for its QEMU is silent, would only make this one wait.
    for (const QUuid& id : activeVMIDs())
        if (const auto guest = virtualMachine(id); guest && guest->canPause()) pauses.push_back(Failure::of(pause(id)));
    for (auto& pause : pauses) co_await pause;
}

QCoro::Task<QMap<QUuid, QString>> VMRuntimeController::promiseRoomToAll(RoomWhen when) {
    std::vector<std::shared_ptr<ActiveSession>> sessions;
    for (const QUuid& id : activeVMIDs())
        if (const auto session = active(id); session->canBeSaved()) sessions.push_back(session);
    // The smallest first, so that as many as possible fit.
    std::ranges::sort(sessions, {}, [](const auto& session) { return session->virtualMachine()->memoryTaken(); });
    QMap<QUuid, QString> reasons;
    for (const auto& session : sessions)
        if (const Failure failure = co_await Failure::of(session->promiseRoom(briefly, when)))
            reasons.insert(session->specSnapshot.id, failure.text());
    co_return reasons;
}

QCoro::Task<> VMRuntimeController::promiseRoom() { co_await promiseRoomToAll(); }

QCoro::Task<QMap<QUuid, QString>> VMRuntimeController::whyNotHibernated(RoomWhen when) {
    const QMap<QUuid, QString> reasons = co_await promiseRoomToAll(when);
    for (const QUuid& id : activeVMIDs()) active(id)->giveRoomBack();
    co_return reasons;
}

QStringList VMRuntimeController::openSharedFiles() const {
    QStringList open;
    for (const QUuid& id : activeVMIDs())
        if (const auto session = active(id); session->hasSharedFilesOpen())
            open << filesAreOpen(session->specSnapshot.name);
    return open;
}

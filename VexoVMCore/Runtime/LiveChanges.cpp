// What changes about a machine while it runs.
#include "VexoVMCore/Network/DHCPLeaseParser.h"
#include "VexoVMCore/Runtime/ActiveSession.h"
#include "VexoVMCore/Runtime/VZConfigError.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <QFileInfo>

using namespace Platform;
using namespace Qt::StringLiterals;

static constexpr qint64 leastMemoryTargetMB = 512;

QCoro::Task<> VMRuntimeController::attachHotPlugISO(QUuid vmID, QString path) {
    const auto m = this->m;
    const auto session = m->running(vmID);
    if (!session->specSnapshot.enableUSBController)
        throw VZConfigError::invalidConfiguration(u"XHCI USB controller is disabled on this VM."_s);
    const QString image = co_await session->virtualMachine->attachImage(path);
    const QString earlier = std::exchange(session->hotPluggedImage, image);
    session->hotPluggedISOName = QFileInfo(path).fileName();
    if (!earlier.isEmpty()) co_await Failure::of(session->virtualMachine->detachImage(earlier));
    m->report(*session, u"Hot-plugged ISO: "_s + QFileInfo(path).fileName());
}

QCoro::Task<> VMRuntimeController::detachHotPlugISO(QUuid vmID) {
    const auto m = this->m;
    const auto session = m->running(vmID);
    const QString image = session->hotPluggedImage;
    if (image.isEmpty()) co_return;
    co_await session->virtualMachine->detachImage(image);
    if (session->hotPluggedImage != image) co_return; // another took its place
    session->hotPluggedImage.clear();
    session->hotPluggedISOName.reset();
    m->report(*session, u"Ejected hot-plugged ISO."_s);
}

void VMRuntimeController::syncPortForwards(const VMMachineSpec& machine) {
    const auto session = m->sessions.value(machine.id);
    if (!session) return;
    session->portForwards = machine.portForwards;
    session->networkConditionProfile = machine.networkConditionProfile;
    m->forwardPorts(*session);
}

void VMRuntimeController::Private::forwardPorts(const ActiveSession& session) const {
    if (!owner || !session.resolvedGuestIP) return;
    owner->portForwardEngine.syncRules(session.specSnapshot.id, *session.resolvedGuestIP, session.portForwards,
                                       session.networkConditionProfile);
}

bool VMRuntimeController::Private::setAddress(ActiveSession& session, const QString& address) const {
    if (session.resolvedGuestIP == address) return false;
    session.resolvedGuestIP = address;
    forwardPorts(session);
    return true;
}

QCoro::Task<QHash<QUuid, QString>> VMRuntimeController::refreshGuestIPAddresses(QList<VMMachineSpec> machines) {
    for (const VMMachineSpec& machine : machines) syncPortForwards(machine);
    const auto m = this->m;
    QList<DHCPLeaseParser::Target> targets;
    for (const auto& session : std::as_const(m->sessions)) {
        if (!session->virtualMachine) continue;
        const auto& card = session->virtualMachine->configuration().network;
        if (card)
            targets.append({session->specSnapshot.id, card->usedMACAddress(),
                            !card->bridge.isEmpty() || !session->resolvedGuestIP});
    }
    if (targets.isEmpty()) co_return {};
    const QMap<QUuid, QString> found =
        co_await inBackground(DHCPLeaseParser::resolveGuestIPsBatch, targets, GuestNetwork::leasesFile());
    for (const auto& [id, address] : found.asKeyValueRange())
        if (const auto session = m->sessions.value(id)) m->setAddress(*session, address);
    co_return QHash<QUuid, QString>(found.constKeyValueBegin(), found.constKeyValueEnd());
}

QCoro::Task<int> VMRuntimeController::hotSyncSharedFolders(VMMachineSpec machine) {
    const auto session = m->running(machine.id);
    const int change = ++session->folderChanges;
    const auto folders = co_await inBackground(VZConfigurationBuilder::buildSharedDirectoryMap, machine.sharedFolders);
    // The latest change holds, in whatever order the disks answer.
    if (change == session->folderChanges) co_await session->virtualMachine->setSharedFolders(folders);
    co_return int(folders.size());
}

QCoro::Task<qint64> VMRuntimeController::setLiveMemoryBalloon(QUuid vmID, qint64 targetMB) {
    const auto m = this->m;
    const auto session = m->running(vmID);
    const qint64 most = qMax(session->virtualMachine->configuration().memory >> 20, leastMemoryTargetMB);
    const qint64 applied = qBound(leastMemoryTargetMB, targetMB, most);
    co_await session->virtualMachine->setMemoryTarget(applied << 20);
    session->memoryTargetMB = applied;
    VMRuntimeStatus status = session->status(u"Live RAM Balloon target set to %1 MB"_s.arg(applied));
    status.balloonTargetMB = applied;
    m->report(*session, status);
    co_return applied;
}

QCoro::Task<int> VMRuntimeController::reclaimIdleRAMUnderHostPressure(double targetFraction) {
    const auto m = this->m;
    int count = 0;
    for (const QUuid& id : activeVMIDs()) {
        const auto session = m->sessions.value(id);
        if (!m->owner || !session || !session->virtualMachine) continue;
        const qint64 memory = session->virtualMachine->configuration().memory >> 20;
        const qint64 target = qMax(qint64(targetFraction * double(memory)), leastMemoryTargetMB);
        // One that has been brought down further isn't given memory back while the host is short of it.
        if (session->memoryTargetMB != 0 && session->memoryTargetMB <= target) continue;
        const Failure failure = co_await Failure::of(setLiveMemoryBalloon(id, target));
        if (!failure) ++count;
    }
    co_return count;
}

QCoro::Task<QString> VMRuntimeController::reconfigureLiveDisplay(QUuid vmID, qint64 width, qint64 height,
                                                                 bool retinaHiDPI) {
    const auto m = this->m;
    const auto session = m->running(vmID);
    const auto size = VZConfigurationBuilder::resolvedScanoutPixelSize(width, height, retinaHiDPI);
    const QSize pixels(int(size.width), int(size.height));
    // A text console never gets larger than it started.
    if (const QSize shown = co_await session->virtualMachine->resizeDisplay(pixels); shown != pixels)
        throw VirtualMachineError(u"The guest can't show %1 × %2."_s.arg(size.width).arg(size.height));
    const QString text = u"%1×%2%3"_s.arg(size.width).arg(size.height).arg(size.isHiDPI ? u" HiDPI"_s : QString());
    VMRuntimeStatus status = session->status(u"Display resized live to "_s + text);
    status.liveDisplayResolution = text;
    m->report(*session, status);
    co_return text;
}

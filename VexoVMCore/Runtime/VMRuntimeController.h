#pragma once
#include "Platform/Virtualization/VirtualMachine.h"
#include "VexoVMCore/Runtime/VMEngine.h"

// The engine of every machine but those with a legacy BIOS: it also saves their memory, and changes them while they
// run.
class VMRuntimeController final : public VMEngine {
public:
    VMRuntimeController();

    PortForwardProxyEngine portForwardEngine; // of both engines' machines

    // Null when it doesn't run here, or is still being prepared.
    std::shared_ptr<Platform::VirtualMachine> virtualMachine(const QUuid& vmID) const;

    VMAbilities abilities() const override;
    QCoro::Task<> hibernate(QUuid vmID, bool mayCutFilesOff = false) override;
    QCoro::Task<> attachHotPlugISO(QUuid vmID, QString path, Disc kind = Disc::chosen) override;
    QCoro::Task<> detachHotPlugISO(QUuid vmID) override;
    QCoro::Task<qint64> setLiveMemoryBalloon(QUuid vmID, qint64 targetMB) override;
    QCoro::Task<int> hotSyncSharedFolders(VMMachineSpec machine) override;
    QCoro::Task<QString> reconfigureLiveDisplay(QUuid vmID, qint64 width, qint64 height, bool retinaHiDPI) override;

    QCoro::Task<int> reclaimIdleRAMUnderHostPressure(double targetFraction); // the number of machines reached
    QCoro::Task<> pauseAllRunningForHostSleep();
    using RoomWhen = Platform::PromisedRoom::When;
    // Those whose memory there is no room for, were all to be hibernated, and the reason. Quitting goes by the same.
    QCoro::Task<QMap<QUuid, QString>> whyNotHibernated(RoomWhen when = RoomWhen::now);
    QStringList openSharedFiles() const; // which that would cut off: a sentence for each machine

private:
    class ActiveSession;
    Session makeSession(const VMMachineSpec& machine, StartOptions options) override;
    QCoro::Task<> promiseRoom() override;
    QCoro::Task<QMap<QUuid, QString>> promiseRoomToAll(RoomWhen when = RoomWhen::now); // returns why some get none
    std::shared_ptr<ActiveSession> active(const QUuid& vmID) const;
    std::shared_ptr<ActiveSession> running(const QUuid& vmID) const; // throws for one that doesn't yet, or no more
};

#pragma once
#include "Platform/Virtualization/VirtualMachine.h"
#include "VexoVMCore/Console/VMSerialConsoleBridge.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Forwarding/PortForwardProxyEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include <QCoroTask>
#include <QHash>
#include <functional>

// Owns every running machine but the x86-64 ones: starts them, saves their memory, changes them while they run, and
// tells what becomes of them. Used on the main thread. Operations on a machine that doesn't run here throw.
class VMRuntimeController {
public:
    struct ActiveSession {
        QUuid vmID;
        std::shared_ptr<Platform::VirtualMachine> virtualMachine;
        VMMachineSpec specSnapshot; // the record as it was at the start
        bool isBurner = false, isHeadless = false;
        std::shared_ptr<VMSerialConsoleBridge> serialBridge;
        std::optional<QString> hotPluggedISOName, resolvedGuestIP;
        QDateTime startedAt;
    };

    VMRuntimeController();
    ~VMRuntimeController();

    std::function<void(const QUuid& vmID, const VMRuntimeStatus& status)> onStatusChange;
    std::function<void(const QUuid& vmID, const QString& text)> onSerialOutput; // the whole latest text

    PortForwardProxyEngine portForwardEngine; // of the machines that run here

    std::shared_ptr<Platform::VirtualMachine> virtualMachine(const QUuid& vmID) const; // null when it doesn't run here
    bool isRunning(const QUuid& vmID) const;
    int runningCount() const;
    QList<QUuid> activeVMIDs() const;

    struct StartOptions {
        bool burner = false, headless = false, bootToMacOSRecovery = false, restoreHibernationIfPresent = true;
    };
    QCoro::Task<> start(VMMachineSpec machine, StartOptions options);
    QCoro::Task<> hibernate(QUuid vmID);
    QCoro::Task<> pause(QUuid vmID);
    QCoro::Task<> resume(QUuid vmID);
    QCoro::Task<> requestGracefulShutdown(QUuid vmID);
    QCoro::Task<> forceStop(QUuid vmID);

    QCoro::Task<> attachHotPlugISO(QUuid vmID, QString path);
    QCoro::Task<> detachHotPlugISO(QUuid vmID);

    QString serialOutput(const QUuid& vmID) const;
    void sendSerialLine(const QUuid& vmID, const QString& line);
    void sendSerialCtrlC(const QUuid& vmID);
    void clearSerialOutput(const QUuid& vmID);

    // Changes to running machines.
    void syncPortForwards(const VMMachineSpec& machine);
    QCoro::Task<int> hotSyncSharedFolders(VMMachineSpec machine);          // the number of folders now shared
    QCoro::Task<qint64> setLiveMemoryBalloon(QUuid vmID, qint64 targetMB); // the target applied
    QCoro::Task<QString> reconfigureLiveDisplay(QUuid vmID, qint64 width, qint64 height, bool retinaHiDPI);
    QCoro::Task<int> reclaimIdleRAMUnderHostPressure(double targetFraction); // the number of machines reached

    QCoro::Task<QHash<QUuid, QString>> refreshGuestIPAddresses(QList<VMMachineSpec> machines);

    QCoro::Task<> pauseAllRunningForHostSleep();
    QCoro::Task<> stopAllForTermination(bool hibernateFirst);

private:
    struct Private;
    std::unique_ptr<Private> m;
};

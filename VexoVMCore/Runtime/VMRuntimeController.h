#pragma once
#include "Platform/Virtualization/VirtualMachine.h"
#include "VexoVMCore/Forwarding/PortForwardProxyEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include <QCoroTask>
#include <QHash>
#include <functional>

// Owns every running machine but the x86-64 ones: starts them, saves their memory, changes them while they run, and
// tells what becomes of them. Used on the main thread. Operations on a machine that doesn't run here throw; stopping it
// has nothing to do then.
class VMRuntimeController {
public:
    VMRuntimeController();
    ~VMRuntimeController(); // pulls the plug of what still runs

    std::function<void(const QUuid& vmID, const VMRuntimeStatus& status)> onStatusChange;
    std::function<void(const QUuid& vmID, const QString& text)> onSerialOutput; // the whole latest text
    // A guest has taken its address, and its ports are forwarded. A later change shows at the next refresh.
    std::function<void(const QUuid& vmID, const QString& address)> onGuestAddress;

    PortForwardProxyEngine portForwardEngine; // of the machines that run here

    // Null when it doesn't run here, or is still being prepared.
    std::shared_ptr<Platform::VirtualMachine> virtualMachine(const QUuid& vmID) const;
    bool isRunning(const QUuid& vmID) const; // from the request to start it until its process is gone
    int runningCount() const;
    QList<QUuid> activeVMIDs() const;

    struct StartOptions {
        bool burner = false, headless = false, bootToMacOSRecovery = false, restoreHibernationIfPresent = true;
    };
    // Returns once the guest runs. Asked again for a machine that starts or runs, it starts nothing more.
    QCoro::Task<> start(VMMachineSpec machine, StartOptions options);
    QCoro::Task<> hibernate(QUuid vmID);
    QCoro::Task<> pause(QUuid vmID);
    QCoro::Task<> resume(QUuid vmID);
    QCoro::Task<> requestGracefulShutdown(QUuid vmID);
    QCoro::Task<> forceStop(QUuid vmID); // also while it starts

    QCoro::Task<> attachHotPlugISO(QUuid vmID, QString path); // in place of the one before
    QCoro::Task<> detachHotPlugISO(QUuid vmID);

    QString serialOutput(const QUuid& vmID) const;
    void sendSerialLine(const QUuid& vmID, const QString& line);
    void sendSerialCtrlC(const QUuid& vmID);
    void clearSerialOutput(const QUuid& vmID);

    // Changes to running machines. Tell the first of every changed record, whatever the machine is doing.
    void syncPortForwards(const VMMachineSpec& machine);
    QCoro::Task<int> hotSyncSharedFolders(VMMachineSpec machine);          // the number of folders now shared
    QCoro::Task<qint64> setLiveMemoryBalloon(QUuid vmID, qint64 targetMB); // the target applied
    QCoro::Task<QString> reconfigureLiveDisplay(QUuid vmID, qint64 width, qint64 height, bool retinaHiDPI);
    QCoro::Task<int> reclaimIdleRAMUnderHostPressure(double targetFraction); // the number of machines reached

    // Looks for the addresses of running guests; port forwards begin when one is found.
    QCoro::Task<QHash<QUuid, QString>> refreshGuestIPAddresses(QList<VMMachineSpec> machines);

    QCoro::Task<> pauseAllRunningForHostSleep();
    QCoro::Task<> stopAllForTermination(bool hibernateFirst);

private:
    struct ActiveSession;
    struct Private;
    std::shared_ptr<Private> m;
};

#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Forwarding/PortForwardProxyEngine.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include "VexoVMCore/Runtime/VMStart.h"
#include <QHash>
#include <functional>

class VMSession;
struct VMMachineSpec;
struct VMSnapshot;

// What an engine's machines can do besides running, pausing and ending.
struct VMAbilities {
    bool hibernate = false;
    bool hotPlug = false;
    bool balloon = false;
    bool liveShares = false;
    bool consoleWindow = false; // the studio shows and sizes the display; else the guest brings a window of its own
};

// Runs the machines of one kind, and tells what becomes of them. Used on the main thread. Pausing, resuming and
// stopping have nothing to do for a machine that doesn't run here. What the engine can't do throws the reason.
class VMEngine : public Platform::TaskOwner {
public:
    virtual ~VMEngine(); // pulls the plug of what still runs

    virtual VMAbilities abilities() const = 0;

    std::function<void(const QUuid& vmID, const VMRuntimeStatus& status)> onStatusChange;
    std::function<void(const QUuid& vmID, const QString& text)> onSerialOutput; // the whole latest text
    // A guest that has come up has an address, or another one, and its ports are forwarded.
    std::function<void(const QUuid& vmID, const QString& address)> onGuestAddress;
    std::function<void(const QUuid& vmID)> onGuestReset; // it boots again, which its status doesn't show
    std::function<void(const QUuid& vmID)> onMountsLost; // of its shared folders, by a hibernation, be it a failed one

    bool isRunning(const QUuid& vmID) const { return m_sessions.contains(vmID); } // until its process is gone
    int runningCount() const { return int(m_sessions.size()); }
    QList<QUuid> activeVMIDs() const { return m_sessions.keys(); }

    // Returns once the guest runs. Asked again for a machine that starts or runs, it starts nothing more.
    using StartOptions = VMStartOptions;
    QCoro::Task<VMStartOutcome> start(VMMachineSpec machine, StartOptions options);
    QCoro::Task<> pause(QUuid vmID);
    QCoro::Task<> pauseForMemory(QUuid vmID); // and says that the host runs out of it
    QCoro::Task<> resume(QUuid vmID);
    // Presses the power button; a paused guest is resumed for it. Where that leads to nothing, the machine's status
    // says so once the patience is over, and it counts as running again.
    QCoro::Task<> requestGracefulShutdown(QUuid vmID);
    std::chrono::milliseconds shutdownPatience = std::chrono::minutes(2);
    QCoro::Task<> forceStop(QUuid vmID);       // also while it starts; returns once its process is gone
    bool isForcedOff(const QUuid& vmID) const; // and about to be gone

    // Ends every machine, all at once. A guest that isn't hibernated gets its power button pressed, and its plug pulled
    // after the grace, unless it is waited for. Returns what was lost.
    QCoro::Task<QMap<QUuid, VMTerminationLoss>> stopAllForTermination(bool hibernateFirst,
                                                                      std::function<bool()> isWaitedFor = {});
    std::chrono::milliseconds shutdownGrace = VMTermination().grace;

    // The disk of a running or paused machine as a power cut would leave it. The caller records the snapshot as it does
    // one of a machine at rest.
    QCoro::Task<VMSnapshot> snapshotRunning(VMMachineSpec machine, QString name, QString notes);
    std::optional<VMMachineClaim>
    claim(const QUuid& vmID) const; // of its run, for reading what the guest doesn't write

    QString serialOutput(const QUuid& vmID) const;
    bool sendSerialLine(const QUuid& vmID, const QString& line); // whether a console took it
    bool sendSerialCtrlC(const QUuid& vmID);
    void clearSerialOutput(const QUuid& vmID);

    void syncPortForwards(const VMMachineSpec& machine); // tell it of every changed record
    // Looks for the addresses of running guests; port forwards begin when one is found.
    QCoro::Task<QHash<QUuid, QString>> refreshGuestIPAddresses(QList<VMMachineSpec> machines);

    // By its abilities: what it lacks is refused. They throw for a machine that doesn't run.
    // Throws VMSharedFilesOpen while its guest has any, unless they may be cut off.
    virtual QCoro::Task<> hibernate(QUuid vmID, bool mayCutFilesOff = false);
    enum class Disc { chosen, ours }; // one that a person chose takes the place of the one they chose before
    virtual QCoro::Task<> attachHotPlugISO(QUuid vmID, QString path, Disc kind = Disc::chosen);
    virtual QCoro::Task<> detachHotPlugISO(QUuid vmID);                            // the latest
    virtual QCoro::Task<qint64> setLiveMemoryBalloon(QUuid vmID, qint64 targetMB); // the target applied
    // The number of folders now shared. It waits for a machine that is starting.
    virtual QCoro::Task<int> hotSyncSharedFolders(VMMachineSpec machine);
    virtual QCoro::Task<QString> reconfigureLiveDisplay(QUuid vmID, qint64 width, qint64 height, bool retinaHiDPI);

protected:
    using Session = std::shared_ptr<VMSession>;

    explicit VMEngine(PortForwardProxyEngine& forwards) : m_forwards(forwards) {}
    virtual QCoro::Task<> promiseRoom() { co_return; } // before all are hibernated at once
    virtual Session makeSession(const VMMachineSpec& machine, StartOptions options) = 0;
    Session session(const QUuid& vmID) const { return m_sessions.value(vmID); }

private:
    Session guestOf(const QUuid& vmID) const; // none unless its guest is up
    void forwardPorts(const VMSession& session);

    PortForwardProxyEngine& m_forwards;
    QMap<QUuid, Session> m_sessions;
};

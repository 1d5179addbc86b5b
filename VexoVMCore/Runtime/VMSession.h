#pragma once
#include "Platform/Foundation/Tasks.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include "VexoVMCore/Console/VMSerialConsoleBridge.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include "VexoVMCore/Runtime/VMStart.h"
#include <QDeadlineTimer>
#include <stop_token>

// One run of a machine on either engine, from the request to start it until its process is gone. It may outlive its
// engine by that long: whoever awaits one of its tasks holds it.
class VMSession : public std::enable_shared_from_this<VMSession> {
public:
    VMSession(const VMMachineSpec& machine, VMStartOptions options);
    virtual ~VMSession() = default;

    const VMMachineSpec specSnapshot; // the record as it was at the start
    const VMStartOptions options;
    QList<VMPortForwardRule> portForwards; // of the current record, as is the next
    VMNetworkConditionProfile networkConditionProfile;
    bool hostLacksMemory = false; // which is why it is being paused

    struct Listener {
        std::function<void(const VMRuntimeStatus&)> status;
        std::function<void(const QString&)> serialOutput, address;
        std::function<void()> reset, mountsLost;
        std::function<void()> end; // before the last status: whoever hears that may have the machine
    } listener;

    QCoro::Task<> live(); // its whole life; everything that ends it is handled there
    QCoro::Task<VMStartOutcome> started();
    QCoro::Task<> ended();
    bool isUp() const { return m_isUp; }                         // its guest has started, and not ended
    bool isStopAsked() const { return m_stop.stop_requested(); } // somebody wants it to end, whatever its guest says

    virtual QCoro::Task<> pause() = 0;
    virtual QCoro::Task<> resume() = 0;
    // Presses the power button, and again for as long as nothing happens: a guest that has only begun to boot misses
    // it. One that is still there when the patience is over counts as running again. Returns after the first time.
    QCoro::Task<> shutDown(std::chrono::milliseconds patience);
    virtual QCoro::Task<> copyDisk(QString target) = 0; // its first one, at one instant
    const std::optional<VMMachineClaim>& claim() const { return m_claim; }
    QCoro::Task<> forceOff();
    QCoro::Task<VMTerminationLoss> endForTermination(VMTermination how);

    VMSerialConsoleBridge* serialBridge() const { return m_serialBridge.get(); }
    virtual std::optional<Platform::NetworkCard> networkCard() const = 0; // of a guest that is up
    const std::optional<QString>& resolvedGuestIP() const { return m_address; }
    void suggestAddress(const QString& address); // from a list, which is older than what the guest's packets say

protected:
    virtual QCoro::Task<> boot() = 0;
    virtual QCoro::Task<> guestIsUp() { co_return; } // what waited for that; whoever started it hears of it then
    virtual QCoro::Task<> untilGuestEnds() = 0;
    virtual QCoro::Task<> pressPowerButton() = 0; // of a guest that is up; a paused one is resumed for it
    virtual QCoro::Task<> answer() = 0;           // returns once its process has answered
    virtual QCoro::Task<> pullPlug() = 0;         // at any moment; returns once there is no process
    virtual QCoro::Task<> keepMemory(bool /*hibernates*/) { co_return; } // before the application ends
    virtual bool hasSharedFilesOpen() const { return false; }            // that would cut them off
    virtual VMRunState state() const = 0;
    virtual QString runningMessage() const = 0;
    virtual VMRuntimeStatus lastStatus(bool workspaceRemoved) const = 0; // unless its start failed

    // Takes the machine's claim, makes a burner run's copy and opens the console.
    QCoro::Task<> prepare(bool withConsole);
    std::optional<Platform::SerialConsole> serialConsole() const;
    const QString& burnerWorkspace() const { return m_burnerWorkspace; }
    std::stop_token stop() const { return m_stop.get_token(); }
    void mustGoOn() const; // throws when it is

    virtual VMRuntimeStatus status(const QString& message) const;
    void report(const VMRuntimeStatus& status) const;
    void report(const QString& message) const { report(status(message)); }
    void reportPause(const QString& message, const std::optional<QString>& driveError) const;
    void reportMissingFolders() const;
    void reportReset() const;
    void guestUses(const QString& address);

    VMStartOutcome m_outcome;      // filled while it boots
    bool m_isShuttingDown = false; // it was asked to, and hasn't been paused or resumed since

private:
    void setAddress(const QString& address);
    QCoro::Task<> endsWithin(std::chrono::milliseconds limit);
    QCoro::Task<> insistOnShutdown(std::chrono::milliseconds peace);
    QCoro::Task<> pressUntilItEnds(VMTermination how);
    QCoro::Task<bool> isSilentFor(std::chrono::milliseconds patience); // its process
    QCoro::Task<> endIfHung(std::chrono::milliseconds patience);

    std::optional<VMMachineClaim> m_claim;
    QString m_burnerWorkspace;
    std::unique_ptr<VMSerialConsoleBridge> m_serialBridge;
    std::optional<QDateTime> m_startedAt;
    std::optional<QString> m_address;
    bool m_isAddressWatched = false, m_isUp = false, m_isInsisting = false, m_hasHungWhileUp = false;
    QDeadlineTimer m_shutdownLimit;
    std::stop_source m_stop;
    QPromise<VMStartOutcome> m_started;
    QPromise<void> m_ended;
};

#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Console/VMSerialConsoleBridge.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include <stop_token>

// One run of a machine, from the request to start it until its process is gone.
struct VMRuntimeController::ActiveSession {
    using State = Platform::VirtualMachine::State;

    VMMachineSpec specSnapshot; // the record as it was at the start
    StartOptions options;
    QDateTime startedAt;

    std::optional<VMMachineClaim> claim;
    QString burnerWorkspace;
    std::unique_ptr<VMSerialConsoleBridge> serialBridge;
    std::shared_ptr<Platform::VirtualMachine> virtualMachine;

    QList<VMPortForwardRule> portForwards; // of the current record, as is the next
    VMNetworkConditionProfile networkConditionProfile = specSnapshot.networkConditionProfile;
    std::optional<QString> resolvedGuestIP, hotPluggedISOName;
    QString hotPluggedImage; // as the virtual machine names it
    qint64 memoryTargetMB = 0;
    int folderChanges = 0;

    bool isStarting = true, isShuttingDown = false;
    bool isHibernating = false, isHibernated = false;
    std::stop_source stop;          // somebody wants it to end
    std::optional<QString> failure; // why it ended by itself
    Platform::Wakeup changed;       // the virtual machine's state
    QPromise<void> started, ended;

    VMRunState state() const;
    VMRuntimeStatus status(const QString& message) const;
};

struct VMRuntimeController::Private : std::enable_shared_from_this<Private> {
    explicit Private(VMRuntimeController* owner) : owner(owner) {}
    using Session = std::shared_ptr<ActiveSession>;

    VMRuntimeController* owner; // null once it was released; the last processes end after it
    QMap<QUuid, Session> sessions;

    Session running(const QUuid& vmID) const; // throws for one that doesn't run yet, or no more
    void report(const ActiveSession& session, const QString& message) const;
    void report(const ActiveSession& session, const VMRuntimeStatus& status) const; // unless it has ended
    void forwardPorts(const ActiveSession& session) const;
    bool setAddress(ActiveSession& session, const QString& address) const; // whether it is new

    // A session's whole life. Everything that ends it is handled there.
    static QCoro::Task<> run(std::shared_ptr<Private> self, Session session);
    QCoro::Task<> prepare(Session session);
    QCoro::Task<> boot(Session session);
    QCoro::Task<> launch(Session session, bool restores);
    QCoro::Task<> end(QUuid vmID, bool hibernateFirst);
    void virtualMachineChanged(ActiveSession& session, ActiveSession::State state) const;
};

#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"
#include "VexoVMCore/Tor/TorGuestCommands.h"
#include "VexoVMCore/Tor/VMTorGatewayEngine.h"
#include <QDeadlineTimer>

// What is known of the way that one machine's traffic takes.
struct TorRouting {
    enum class State {
        direct,  // nobody has asked for Tor in this run
        pending, // asked for, and not in place yet
        routed,  // the guest was seen to come out of Tor, its rules are being watched, and Tor is connected
        cutOff,  // its rules are in place, but no Tor is known to be behind them
        failed,  // asked for in vain
    };
    State state = State::direct;
    QString problem = {}; // of a routed one: what goes past Tor all the same
    TorPorts ports = {};  // of the gateway that its rules lead to
    bool operator==(const TorRouting&) const = default;
};

// Guests' traffic through a Tor process on the host.
class VMStudioTor : public VMStudioCapability {
public:
    explicit VMStudioTor(VMStudioViewModel& studio);
    ~VMStudioTor();

    Platform::Published<VMTorGatewayStatus> torGatewayStatus;
    Platform::Published<bool> isProbingTorIP;
    TorRouting routing(const QUuid& id) const;
    bool isRouted(const QUuid& id) const { return routing(id).state == TorRouting::State::routed; }

    std::chrono::seconds bootPatience = std::chrono::minutes(5); // with a guest until it admits SSH, and with Tor

    // The gateway. Starting one that runs restarts it, and so does a change of its settings.
    Operation startTorGateway(std::optional<QString> overrideExitCountry = {}, Asker by = Asker::person);
    Operation stopTorGateway();
    Operation toggleTorGateway();
    Operation rotateTorExitIP(Asker by = Asker::person);
    Operation verifyTorGatewayExitIP();
    Operation setTorBridgeConfiguration(VMTorBridgeMode mode, QString lines);
    Operation setTorExitCountry(QString country);
    Operation followLink(QString action, QString targetVM, Asker by);
    static bool endsRouting(const QString& action) { return action == u"restore" || action == u"direct"; }

    // One machine. A routed one stays so through restarts of its guest and through hibernation, until it is shut down.
    Operation routeVMThroughTor(QUuid id, Asker by);
    Operation routeVMThroughTor(QUuid id) { return routeVMThroughTor(id, Asker::person); }
    Operation disableTorRoutingOnVM(QUuid id);
    Operation verifyGuestTorIP(QUuid id);
    // For a person to do it by hand, after which the studio can't know that it is routed.
    Operation dropTorScriptsToVM(QUuid id);
    Operation copyTorEnableCommand(QUuid id);
    Operation copyTorEndpoints(QUuid id);

    // Nothing for a bridged or isolated machine, which can't reach the host's loopback.
    static std::optional<QString> guestGatewayIP(const VMMachineSpec& machine);
    static QString whyUnroutable(const VMMachineSpec& machine);
    QString endpointsLine(const VMMachineSpec& machine) const;           // of one that can
    QString effectiveTorExitCountry(const VMMachineSpec& machine) const; // which the gateway may not be using

private:
    // VMStudioTor.cpp
    void gatewayReported(const VMTorGatewayStatus& status);
    void gatewayEnded(const QString& why);
    QCoro::Task<TorExitCheck> probe(bool withNewIdentity);
    Operation startTorGatewayForMachineIfNeeded(VMMachineSpec machine, Asker by);
    TorPorts ports() const; // those that the gateway has, or would ask for
    TorConfiguration configuration(const QString& exitCountry) const;
    void startAgainForGuests();

    // Routing.cpp. A token ends when the machine comes to rest, or something newer is asked for it.
    std::stop_token beginAnew(const QUuid& id);
    bool isObsolete(const std::stop_token& token) const;
    void forget(const QUuid& id);
    Operation applyRouting(QUuid id, std::chrono::seconds patience);
    QCoro::Task<VMGuestExecResult> runEnableCommand(QUuid id, TorGuestCommands::Route route,
                                                    std::chrono::seconds patience, std::stop_token token);
    QCoro::Task<VMGuestExecResult> runInTurn(QUuid id, QString command, std::stop_token token);
    QCoro::Task<bool> gatewayConnects(std::stop_token token);
    Outcome whileItHolds(const QUuid& id, const QString& news);
    Refused fail(const QUuid& id, const QString& reason);
    void warnOf(const Refused& failure);
    bool isReachable(const QUuid& id) const;

    // Following.cpp
    void guestWillBoot(const VMMachineSpec& machine, Asker by);
    void guestHasAddress(const QUuid& id);
    void guestWasReset(const QUuid& id);
    QCoro::Task<> followMemory(QUuid id);
    Operation routeByScripts(VMMachineSpec machine);
    QCoro::Task<> watchRules(QUuid id, std::stop_token token);
    QCoro::Task<VMGuestExecResult> listenToWatch(QUuid id, std::stop_token token);
    void warnOfLostRules(const QUuid& id);

    // ByHand.cpp
    TorGuestCommands::Route routeOf(const VMMachineSpec& machine) const; // throws for one that can't be routed
    Operation sendScripts(VMMachineSpec machine);
    Operation presentTorManualOrConsoleGuide(VMMachineSpec machine, Asker by);
    QCoro::Task<Declined> presentMissingProgramAlert(std::optional<VMTorBridgeMode> transportOf, Asker by);

    VMTorGatewayEngine m_gateway{VMTorGatewayEngine::defaultStorageRootURL()};
    int m_probes = 0;
    QDeadlineTimer m_gatewayHasLasted;   // since it was last started again by itself
    int m_quickEnds = 0;                 // of the gateway, in a row
    std::optional<QString> m_wantedExit; // of a gateway that nobody has stopped; empty for any country
    QDeadlineTimer m_nextStart;          // by itself, at the earliest
    Platform::PublishedMap<QUuid, TorRouting> m_routings;
    Platform::PublishedSet<QUuid> m_silentVMIDs; // their watch hasn't spoken lately
    QHash<QUuid, std::stop_source> m_work;
    QHash<QUuid, int> m_quickLosses; // of the rules, in a row
    QSet<QUuid> m_commandedVMIDs;    // a command of ours runs in them
    QSet<QUuid> m_pendingAutoTorRouteVMIDs;
};

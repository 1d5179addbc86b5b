#pragma once
#include "VexoVMCore/Forwarding/GuestTarget.h"
#include "VexoVMCore/Machines/PortForwardLiveMetric.h"
#include "VexoVMCore/Machines/VMNetworkConditionProfile.h"
#include "VexoVMCore/Machines/VMPortForwardRule.h"
#include <QHash>
#include <map>

// Makes the services of running machines reachable at ports of this host, at the speed of the machine's simulated
// network. Belongs to the main thread.
class PortForwardProxyEngine {
public:
    explicit PortForwardProxyEngine(GuestReach reach);

    // Forwards exactly the enabled rules. A forward that leads where it led before keeps its connections.
    void syncRules(const QUuid& vmID, const QString& guestIP, const QList<VMPortForwardRule>& rules,
                   VMNetworkConditionProfile conditionProfile);
    void stopAll(const QUuid& vmID);
    void stopAllVMs();

    // By the rules' identifiers. Rates are means since the metrics were last asked for, a quarter second ago or more.
    QHash<QUuid, PortForwardLiveMetric> liveMetrics(const QUuid& vmID);
    qint64 totalActiveForwardCount() const; // those included whose port couldn't be had

private:
    struct Forward {
        VMPortForwardRule rule;
        QString guestIP;
        std::unique_ptr<Platform::TcpRelay> relay;
        std::optional<QString> error;
        qint64 sampledBytes = 0;
        std::chrono::steady_clock::time_point sampledAt = std::chrono::steady_clock::now();
        double bytesPerSecond = 0;

        bool serves(const VMPortForwardRule& other, const QString& guestIP) const;
        PortForwardLiveMetric metric();
    };
    Forward open(const QUuid& vmID, const VMPortForwardRule& rule, const QString& guestIP,
                 Platform::TcpRelay::Link link) const;

    const GuestReach m_reach;
    std::map<QUuid, std::vector<Forward>> m_forwards;
};

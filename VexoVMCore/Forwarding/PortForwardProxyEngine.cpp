/*
 * Keeps a list of forwards for each machine and brings it in line with the machine's rules.
 * syncRules drops what no longer fits, passes the new link speed to what stays and opens the rest.
 * A forward whose port couldn't be had stays in the list with its error but without a relay, so
 * liveMetrics can show why, and the next syncRules tries it again.
 */
#include "VexoVMCore/Forwarding/PortForwardProxyEngine.h"
#include "VexoKit/Texts/VexoText.h"
#include <QSet>

using namespace Platform;

PortForwardProxyEngine::PortForwardProxyEngine(GuestReach reach) : m_reach(std::move(reach)) {}

void PortForwardProxyEngine::syncRules(const QUuid& vmID, const QString& guestIP, const QList<VMPortForwardRule>& rules,
                                       VMNetworkConditionProfile conditionProfile) {
    const auto& condition = facts(conditionProfile);
    const TcpRelay::Link link{quint32(condition.bandwidthBytesPerSec), quint32(condition.oneWayLatencyMs)};
    auto& forwards = m_forwards[vmID];

    // Ports are given up before new forwards ask for them, and a port that was taken is asked for again.
    std::erase_if(forwards, [&](const Forward& forward) {
        // Also removes the forwards without a relay, which is why the loop below can use
        // forward.relay unchecked.
        return !forward.relay || std::none_of(rules.begin(), rules.end(), [&](const auto& rule) {
            return rule.enabled && forward.serves(rule, guestIP);
        });
    });
    QSet<QUuid> seen;
    for (const Forward& forward : forwards) {
        forward.relay->setLink(link);
        seen.insert(forward.rule.id);
    }
    for (const VMPortForwardRule& rule : rules) {
        // Skips what is already forwarded, and a second rule with an identifier seen before: the
        // metrics are kept by identifier and have room for one.
        if (!rule.enabled || seen.contains(rule.id)) continue;
        seen.insert(rule.id);
        forwards.push_back(open(vmID, rule, guestIP, link));
    }
    // The lookup above created an entry even for a machine without rules. It goes again here,
    // which ends the life of the reference forwards.
    if (forwards.empty()) m_forwards.erase(vmID);
}

PortForwardProxyEngine::Forward PortForwardProxyEngine::open(const QUuid& vmID, const VMPortForwardRule& rule,
                                                             const QString& guestIP, TcpRelay::Link link) const {
    Forward forward{.rule = rule, .guestIP = guestIP};
    try {
        if (rule.hostPort == 0)
            throw Error(vexoText("Invalid port 0", "Geçersiz port 0")); // else any free one would be taken
        // The relay calls this long after open has returned, so the lambda holds copies of the
        // machine's id, its address and m_reach. A changed address therefore needs a new relay,
        // which serves() sees to.
        forward.relay = std::make_unique<TcpRelay>( // a stack's guests meet by what is open to everyone
            rule.hostPort, rule.bindAllInterfaces ? Accept::everyoneAndGuests : Accept::thisHost,
            [=, reach = m_reach, port = rule.guestPort] { return findGuestTarget(reach, vmID, guestIP, port); }, link);
    } catch (const Error& error) {
        forward.error = error.text();
    }
    return forward;
}

void PortForwardProxyEngine::stopAll(const QUuid& vmID) { m_forwards.erase(vmID); }
void PortForwardProxyEngine::stopAllVMs() { m_forwards.clear(); }

QHash<QUuid, PortForwardLiveMetric> PortForwardProxyEngine::liveMetrics(const QUuid& vmID) {
    QHash<QUuid, PortForwardLiveMetric> metrics;
    if (const auto found = m_forwards.find(vmID); found != m_forwards.end())
        for (Forward& forward : found->second) metrics.insert(forward.rule.id, forward.metric());
    return metrics;
}

qint64 PortForwardProxyEngine::totalActiveForwardCount() const {
    qint64 count = 0;
    for (const auto& [vmID, forwards] : m_forwards) count += qint64(forwards.size());
    return count;
}

bool PortForwardProxyEngine::Forward::serves(const VMPortForwardRule& other, const QString& guest) const {
    return rule.id == other.id && rule.hostPort == other.hostPort && rule.guestPort == other.guestPort &&
           rule.bindAllInterfaces == other.bindAllInterfaces && guestIP == guest;
}

PortForwardLiveMetric PortForwardProxyEngine::Forward::metric() {
    PortForwardLiveMetric metric{.ruleID = rule.id, .isListening = relay != nullptr, .lastError = error};
    if (!relay) return metric;
    metric.activeConnections = relay->activeConnections();
    metric.totalBytesTransferred = relay->bytesRelayed();
    const auto now = std::chrono::steady_clock::now();
    const double elapsed = std::chrono::duration<double>(now - sampledAt).count();
    // Asked sooner, it gives the last rate again and leaves the sample alone, as a very short span
    // would make the rate jump. With 1,000,000 bytes at the last sample and 1,500,000 half a
    // second later, the rate is 1,000,000 bytes a second.
    if (elapsed >= 0.25) {
        bytesPerSecond = double(metric.totalBytesTransferred - sampledBytes) / elapsed;
        sampledBytes = metric.totalBytesTransferred;
        sampledAt = now;
    }
    metric.bytesPerSecond = bytesPerSecond;
    return metric;
}

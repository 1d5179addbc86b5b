#pragma once
#include <QString>

// A simulated link for a machine's forwarded ports.
enum class VMNetworkConditionProfile { unlimited, wifiFast, lte4G, slow3G, edge2G, satellite };

struct VMNetworkConditionFacts {
    QString labelEN, labelTR, shortBadge;
    qint64 bandwidthBytesPerSec; // 0: no limit
    qint64 oneWayLatencyMs;
};
const VMNetworkConditionFacts& facts(VMNetworkConditionProfile);

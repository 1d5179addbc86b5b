#pragma once
#include <QString>
#include <optional>

// The intervals offered for periodic snapshots. A machine stores the minutes, which may match none of them.
enum class VMSmartGuardInterval { off, hourly, every6Hours, daily };

struct VMSmartGuardFacts {
    QString labelEN, labelTR;
    qint64 minutes;
};
const VMSmartGuardFacts& facts(VMSmartGuardInterval);
std::optional<VMSmartGuardInterval> smartGuardInterval(qint64 minutes);

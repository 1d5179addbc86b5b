#pragma once
#include <QString>

namespace Platform {

// One look at the host's own battery; cheap enough for every few seconds.
struct PowerStatus {
    bool hasBattery = false;
    int percent = 100;
    bool onBattery = false;
    bool charging = false;
    bool operator==(const PowerStatus&) const = default;

    static PowerStatus sample(const QString& root = {});
};

} // namespace Platform

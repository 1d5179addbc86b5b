/*
 * A plain value that holds the battery's state at one moment; by default it describes a host
 * without a battery.
 */
#pragma once
#include <QtGlobal>

// One look at the host's battery.
struct HostPowerTelemetry {
    bool hasBattery = false;
    qint64 batteryPercent = 0;
    bool isOnBatteryPower = false;
    bool isCharging = false;
    bool operator==(const HostPowerTelemetry&) const = default;

    HostPowerTelemetry() = default;
    // Brings the percentage into 0 to 100, so 104 becomes 100 and -1 becomes 0.
    HostPowerTelemetry(bool hasBattery, qint64 batteryPercent, bool isOnBatteryPower, bool isCharging)
        : hasBattery(hasBattery)
        , batteryPercent(qBound(0, batteryPercent, 100))
        , isOnBatteryPower(isOnBatteryPower)
        , isCharging(isCharging) {}
};

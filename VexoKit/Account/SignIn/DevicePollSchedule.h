#pragma once
#include "VexoKit/Account/Records/VexoDeviceSignInStart.h"
#include <algorithm>
#include <chrono>

// How long and how often a device sign-in asks whether it was approved.
struct DevicePollSchedule {
    using Seconds = std::chrono::seconds;

    explicit DevicePollSchedule(const VexoDeviceSignInStart& start)
        : lifetime(std::clamp(Seconds(start.expiresIn), Seconds(60), longest))
        , interval(std::clamp(Seconds(start.interval), Seconds(3), longest)) {}
    void slowDown() { interval = std::min(interval + Seconds(3), Seconds(20)); }

    static constexpr Seconds longest = std::chrono::hours(24); // whatever a server says, it fits a timer
    Seconds lifetime, interval;
};

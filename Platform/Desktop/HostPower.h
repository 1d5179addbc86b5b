#pragma once
#include "Platform/Foundation/Notifications.h"
#include "Platform/Foundation/Tasks.h"

namespace Platform::HostPower {

enum class Event { sleep, shutdown };

// The handler runs on the main thread when the host is about to do that. The host waits for its end, within a bound of
// its own. `reason` tells people what it waits for.
Subscription observe(Event event, const QString& reason, std::function<QCoro::Task<>()> handler);

} // namespace Platform::HostPower

#pragma once
#include "Platform/Foundation/Notifications.h"

namespace Platform::HostSleep {

// The handler runs on the main thread when the host is about to sleep. Nothing holds the sleep back for it.
Subscription observe(std::function<void()> handler);

} // namespace Platform::HostSleep

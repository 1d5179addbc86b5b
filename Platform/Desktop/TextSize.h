#pragma once
#include "Platform/Foundation/Notifications.h"

namespace Platform {

// How much larger than usual the user wants letters, where the desktop tells it apart from its font, as GNOME does
// ("Large Text"). The handler runs on the main thread, also after each change.
Subscription observeTextSize(std::function<void(double factor)> handler);

} // namespace Platform

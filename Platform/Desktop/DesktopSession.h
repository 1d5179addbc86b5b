#pragma once
#include "Platform/Foundation/Notifications.h"
#include "Platform/Foundation/Tasks.h"

namespace Platform::DesktopSession {

// The handler runs on the main thread when the user logs out of a desktop whose session manager tells its clients on
// the session bus, as GNOME's does. The session waits for its end, within a bound of its own.
Subscription observeEnd(std::function<QCoro::Task<>()> handler);

// Whether the user is logging out of Plasma, which under Wayland tells its programs only to close their windows.
QCoro::Task<bool> isEnding();

} // namespace Platform::DesktopSession

#pragma once

// The message bus of the user's desktop: notifications, the tray, the keyring.
namespace Platform::SessionBus {

// Without a bus the D-Bus libraries would start one, for which they fork amid our threads: that may never return, and
// nobody else listens there. From here on they look for the user's bus only where it always is, and do without.
// Call it before anything else in main().
void neverLaunch();

} // namespace Platform::SessionBus

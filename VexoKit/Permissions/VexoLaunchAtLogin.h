#pragma once

// Whether the desktop starts the running program when the user logs in: an autostart entry. For any thread.
namespace VexoLaunchAtLogin {
bool isEnabled();
bool setEnabled(bool enabled); // false when that couldn't be stored
// For the launch: an entry may have been written by hand, and such a program is killed soon after the session's end.
void keepTimeToEnd();
} // namespace VexoLaunchAtLogin

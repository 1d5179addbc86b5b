#pragma once

// Whether the desktop starts the running program when the user logs in: an autostart entry. For any thread.
namespace VexoLaunchAtLogin {
bool isEnabled();
bool setEnabled(bool enabled); // false when that couldn't be stored
} // namespace VexoLaunchAtLogin

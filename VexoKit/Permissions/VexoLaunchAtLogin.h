#pragma once

// Whether the desktop starts the running program when the user logs in: an autostart entry. For any thread.
namespace VexoLaunchAtLogin {
bool isEnabled();
bool setEnabled(bool enabled); // false when that couldn't be stored
// For each launch, also by hand: systemd would leave the program too little time to end, or end it along with another.
void adjustUnits();
} // namespace VexoLaunchAtLogin

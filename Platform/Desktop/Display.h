#pragma once
#include <QtGlobal>

namespace Platform {

// Whether this program, and those that it starts, have a screen to open a window on. Over SSH or from a timer, not.
inline bool hasDisplay() {
    return !qEnvironmentVariableIsEmpty("DISPLAY") || !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
}

} // namespace Platform

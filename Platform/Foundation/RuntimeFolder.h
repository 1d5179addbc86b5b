#pragma once
#include <QString>
#include <unistd.h>

namespace Platform {

// The user's folder for sockets. It lasts until their last logout, and is missing where nobody has logged in: only what
// the desktop's session brings along may lie there.
inline QString runtimeFolder() {
    const QString own = qEnvironmentVariable("XDG_RUNTIME_DIR");
    return own.isEmpty() ? QStringLiteral("/run/user/%1").arg(::getuid()) : own;
}

} // namespace Platform

#include "Platform/Desktop/SessionBus.h"
#include <QUrl>
#include <unistd.h>

namespace Platform {

void SessionBus::neverLaunch() {
    if (!qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS")) return;
    QString folder = qEnvironmentVariable("XDG_RUNTIME_DIR");
    if (folder.isEmpty()) folder = QStringLiteral("/run/user/%1").arg(::getuid());
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + QUrl::toPercentEncoding(folder + QStringLiteral("/bus"), "/"));
}

} // namespace Platform

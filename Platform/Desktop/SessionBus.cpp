/*
 * Names the bus in the runtime folder to libraries through the environment, unless an address is
 * set there already.
 */
#include "Platform/Desktop/SessionBus.h"
#include "Platform/Foundation/RuntimeFolder.h"
#include <QUrl>

namespace Platform {

void SessionBus::neverLaunch() {
    if (!qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS")) return;
    const QString bus = runtimeFolder() + QStringLiteral("/bus");
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + QUrl::toPercentEncoding(bus, "/"));
}

} // namespace Platform

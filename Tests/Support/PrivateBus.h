#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include <csignal>
#include <gtest/gtest.h>

// A message bus of the test program's own, which starts no service by itself. It stands in for the session's and for
// the system's. A program learns their addresses only once: so all of its tests share it, and each makes one of these
// before anything talks to a bus.
class PrivateBus {
public:
    PrivateBus() { static const Platform::ChildProcess daemon = start(); }

private:
    static Platform::ChildProcess start() {
        const QString folder = Platform::Files::temporary(), configuration = folder + QStringLiteral("/bus.conf");
        const QByteArray address = "unix:path=" + QFile::encodeName(folder) + "/bus";
        Platform::Files::replace(configuration, R"(<busconfig><type>session</type><listen>)" + address + R"(</listen>
            <policy context="default"><allow send_destination="*" eavesdrop="true"/>
            <allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)");
        for (const char* variable : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"}) qputenv(variable, address);
        const auto listens = std::make_shared<QPromise<void>>();
        listens->start();
        const auto wait = qScopeGuard([&] { listens->future().waitForFinished(); });
        return Platform::ChildProcess({.program = QStringLiteral("/usr/bin/dbus-daemon"),
                                       .arguments = {QStringLiteral("--nofork"), QStringLiteral("--print-address"),
                                                     QStringLiteral("--config-file=") + configuration},
                                       .output = {.handler = [listens](const QByteArray&) { listens->finish(); }},
                                       .signalWhenApplicationEnds = SIGTERM});
    }
};

#pragma once
#include "Platform/Foundation/Files.h"
#include <gtest/gtest.h>

// A message bus of the test's own, which starts no service by itself. Make it before anything talks to that bus.
class PrivateBus {
public:
    enum class Kind { session, system };
    explicit PrivateBus(Kind kind) {
        const QString configuration = Platform::Files::temporary() + QStringLiteral("/bus.conf");
        Platform::Files::replace(configuration, R"(<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen>
            <policy context="default"><allow send_destination="*" eavesdrop="true"/>
            <allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)");
        m_daemon.start(QStringLiteral("dbus-daemon"), {QStringLiteral("--nofork"), QStringLiteral("--print-address"),
                                                       QStringLiteral("--config-file=") + configuration});
        EXPECT_TRUE(m_daemon.waitForReadyRead());
        qputenv(kind == Kind::session ? "DBUS_SESSION_BUS_ADDRESS" : "DBUS_SYSTEM_BUS_ADDRESS",
                m_daemon.readLine().trimmed());
    }
    ~PrivateBus() {
        m_daemon.terminate();
        m_daemon.waitForFinished();
    }

private:
    QProcess m_daemon;
};

#pragma once
#include "Platform/Foundation/Files.h"
#include <gtest/gtest.h>

// A session bus and a keyring service of the test's own, with a login keyring in the test's own home.
class Keyring {
public:
    Keyring() {
        // A bus that starts no service by itself.
        Platform::Files::replace(m_configuration, R"(<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen>
            <policy context="default"><allow send_destination="*" eavesdrop="true"/>
            <allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)");
        m_bus.start(QStringLiteral("dbus-daemon"), {QStringLiteral("--nofork"), QStringLiteral("--print-address"),
                                                    QStringLiteral("--config-file=") + m_configuration});
        EXPECT_TRUE(m_bus.waitForReadyRead());
        qputenv("DBUS_SESSION_BUS_ADDRESS", m_bus.readLine().trimmed());
    }
    ~Keyring() {
        for (QProcess* process : {&m_service, &m_bus}) {
            process->terminate();
            process->waitForFinished();
        }
    }
    void start() {
        m_service.start(
            QStringLiteral("gnome-keyring-daemon"),
            {QStringLiteral("--foreground"), QStringLiteral("--components=secrets"), QStringLiteral("--unlock")});
        m_service.write("a password");
        EXPECT_TRUE(m_service.waitForBytesWritten());
        m_service.closeWriteChannel();
        const auto ready = [] {
            return QDBusConnection::sessionBus().interface()->isServiceRegistered(
                QStringLiteral("org.freedesktop.secrets"));
        };
        for (int i = 0; i < 1000 && !ready(); ++i) QThread::msleep(10);
        EXPECT_TRUE(ready());
    }

private:
    const QString m_configuration = Platform::Files::temporary() + QStringLiteral("/bus.conf");
    QProcess m_bus, m_service;
};

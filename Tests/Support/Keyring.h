#pragma once
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"

// A session bus and a keyring service of the test's own, with a login keyring in the test's own home.
class Keyring {
public:
    ~Keyring() {
        m_service.terminate();
        m_service.waitForFinished();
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
        EXPECT_TRUE(eventually(ready));
    }

private:
    PrivateBus m_bus{PrivateBus::Kind::session};
    QProcess m_service;
};

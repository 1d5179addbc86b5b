#pragma once
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"
#include <QDir>

extern "C" void secret_service_disconnect(); // libsecret's, without the weight of its headers

// A session bus and a keyring service of the test's own, with a login keyring in the test's own home.
class Keyring {
public:
    ~Keyring() {
        secret_service_disconnect();
        stop();
        QDir(qEnvironmentVariable("XDG_DATA_HOME") + "/keyrings").removeRecursively();
    }
    void start() {
        m_service.start(
            QStringLiteral("gnome-keyring-daemon"),
            {QStringLiteral("--foreground"), QStringLiteral("--components=secrets"), QStringLiteral("--unlock")});
        m_service.write("a password");
        EXPECT_TRUE(m_service.waitForBytesWritten());
        m_service.closeWriteChannel();
        // By its address: libdbus keeps the one it found when this process first used any bus, the system's too.
        const QString address = qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS");
        const QDBusConnection bus = QDBusConnection::connectToBus(address, address);
        ASSERT_TRUE(bus.isConnected());
        const auto ready = [&] {
            return bus.interface()->isServiceRegistered(QStringLiteral("org.freedesktop.secrets"));
        };
        EXPECT_TRUE(eventually(ready));
    }

    // What it holds stays; whoever has asked it before isn't told.
    void stop() {
        m_service.terminate();
        m_service.waitForFinished();
    }

private:
    const PrivateBus m_bus;
    QProcess m_service;
};

/*
 * Checks that after neverLaunch a missing session bus just leaves a connection unconnected, and no
 * dbus-launch is run. The test starts itself again in a child process, where a fake launcher that
 * leaves a file behind comes first in PATH.
 */
#include "Platform/Desktop/SessionBus.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include <QDBusConnection>
#include <gtest/gtest.h>

namespace {

TEST(SessionBus, IsNeverLaunched) {
    // In a process of its own: one learns the bus's address only once, and other tests here have a bus.
    const QString alone = QStringLiteral("VEXO_TEST_ALONE");
    if (qEnvironmentVariable(qPrintable(alone)).isEmpty()) {
        const Platform::ChildProcess self({.program = QCoreApplication::applicationFilePath(),
                                           .arguments = {QStringLiteral("--gtest_filter=SessionBus.IsNeverLaunched")},
                                           .environment = {{alone, QStringLiteral("1")}}});
        EXPECT_TRUE(self.exit().result().ok());
        return;
    }
    const QTemporaryDir tools;
    const QString launcher = tools.filePath(QStringLiteral("dbus-launch"));
    // $0 is the script's own path, so the trace lies beside it. Without the execute bit the
    // launcher could not run, and the test would prove nothing.
    Platform::Files::replace(launcher, "#!/bin/sh\ntouch \"$0.ran\"\n",
                             Platform::Files::privateFile | QFileDevice::ExeOwner);
    const QByteArray path = qgetenv("PATH"), display = qgetenv("DISPLAY");
    const auto restore = qScopeGuard([&] {
        qputenv("PATH", path);
        qputenv("DISPLAY", display);
    });
    qputenv("PATH", tools.path().toLocal8Bit() + ':' + path);
    qputenv("DISPLAY", ":1"); // only with one does the library try
    // With an address the library would connect to that one and have no reason to launch anything.
    qunsetenv("DBUS_SESSION_BUS_ADDRESS");

    Platform::SessionBus::neverLaunch();
    EXPECT_FALSE(QDBusConnection::connectToBus(QDBusConnection::SessionBus, QStringLiteral("test")).isConnected());
    // The failed connection alone is no proof, since the fake launcher prints no address either.
    EXPECT_FALSE(QFile::exists(launcher + QStringLiteral(".ran")));
}

} // namespace

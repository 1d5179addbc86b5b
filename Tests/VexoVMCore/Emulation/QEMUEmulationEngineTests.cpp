#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/TinyDisc.h"
#include "Tests/Support/XServer.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include <QCoroTask>
#include <QTcpServer>
#include <QtCore/qtestsupport_core.h>
#include <csignal>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class QEMUEngine : public testing::Test {
protected:
    QEMUEngine() {
        machine.id = QUuid::createUuid();
        machine.name = "Old, but = good";
        machine.guestOS = VMGuestOS::linux;
        machine.architecture = VMArchitecture::x86_64QEMU;
        machine.bootMode = VMBootMode::legacyBIOS;
        machine.cpuCount = 2;
        machine.macAddress = VMMachineSpec::generateLocalMACAddress();
        machine.bundlePath = folder.filePath("a, b");
        QDir().mkpath(machine.extraDisksDirectory());
        makeDisk(machine.diskImagePath());

        engine.onStatusChange = [this](const QUuid& id, const VMRuntimeStatus& status) {
            EXPECT_EQ(id, machine.id);
            states += status.state;
            last = status;
        };
        engine.onSerialOutput = [this](const QUuid&, const QString& text) { console = text; };
    }
    ~QEMUEngine() override { await(engine.forceStop(machine.id)); }

    static void makeDisk(const QString& path) {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.resize(1 << 20));
    }
    VMStartOutcome start(VMStartOptions options = {.headless = true}) { return await(engine.start(machine, options)); }
    bool shows(const QString& text) {
        const bool shown = eventually([&] { return console.contains(text); }, 240);
        if (!shown) ADD_FAILURE() << "not on the console: " << text.toStdString() << "\n" << console.toStdString();
        return shown;
    }
    bool ends() {
        return eventually([&] { return !facts(last.state).isActive; });
    }

    QTemporaryDir folder;
    VMMachineSpec machine;
    PortForwardProxyEngine forwards{Platform::GuestNetwork::reach};
    QEMUEmulationEngine engine{forwards};
    QList<VMRunState> states;
    VMRuntimeStatus last;
    QString console;
};

TEST_F(QEMUEngine, AnInstallerBootsAndAnswersAndItsClockStandsStillWhilePaused) {
    // More drives than a legacy machine has places for, one of them read-only.
    machine.isoInstallerPath = machine.cloudInitSeedISOPath = tinyDisc();
    for (const char* name : {"one", "two", "three"}) {
        machine.extraDisks += {.id = QUuid::createUuid(), .name = name, .filename = name, .readOnly = name[1] == 'w'};
        makeDisk(machine.extraDiskPath(machine.extraDisks.last()));
    }
    machine.sharedFolders = {{.hostPath = folder.filePath("shared, too")}};
    QDir().mkpath(machine.sharedFolders.first().hostPath);
    const NetworkDisk remote;
    machine.nbdDisks = {{.nbdURL = remote.url}};
    EXPECT_EQ(start().missingDisks, QStringList());
    EXPECT_TRUE(last.consoleStatusMessage->startsWith("QEMU x86_64 BIOS Running (PID "));
    EXPECT_THROW(VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::cloning), VMMachineBusy);

    ASSERT_TRUE(shows("Ready at"));
    engine.clearSerialOutput(machine.id);
    EXPECT_EQ(console, QString());
    const auto guestClock = [&] {
        engine.sendSerialLine(machine.id, "read now rest </proc/uptime; echo clock=$now");
        static const QRegularExpression answer("clock=(\\d+)\\.");
        EXPECT_TRUE(eventually([&] { return answer.match(console).hasMatch(); })) << console.toStdString();
        const int seconds = answer.match(console).captured(1).toInt();
        engine.clearSerialOutput(machine.id);
        return seconds;
    };
    QElapsedTimer clock; // what passes here outside of the pause
    clock.start();
    const int before = guestClock();
    await(engine.pause(machine.id));
    const qint64 untilPause = clock.elapsed();
    QTest::qWait(6000);
    clock.restart();
    await(engine.resume(machine.id));
    const int after = guestClock();
    EXPECT_LE(after - before, (untilPause + clock.elapsed()) / 1000 + 2);

    // The guest has no driver for its power button, so it gets a program of 392 bytes: iopl(3), the button's event on
    // (bit 8 of port 0x602), and nanosleep() until the kernel, which finds no driver either, has turned it off again.
    engine.sendSerialLine(
        machine.id, "echo H4sICMyJL2sCA3AAq3f1cWNiZGSAASYGOwYQr4LBAcx3gIqfYEAABwYLoBoHBmagapBadrB6CIDpg9F2"
                    "UHEYDbNpxxogsZ8ZSPCz7mJiAwqApNLep739doSxRCwoiyGL0aPzueG3HcpgNRERUa8fG/7fYQPmMegVZxSX"
                    "FJUkJjHolaRWlDBQDLihbmPH8Aeq+xnQ/IHMZ8Zi7jYoLUhAPwDbBmJJiAEAAA== | base64 -d | zcat >/button");
    engine.sendSerialLine(machine.id, "chmod +x /button; echo listening; /button && echo o >/proc/sysrq-trigger");
    ASSERT_TRUE(shows("\nlistening"));
    QTest::qWait(3000);
    await(engine.pause(machine.id));
    await(engine.requestGracefulShutdown(machine.id)); // a paused guest hears it too
    EXPECT_TRUE(ends());
    using enum VMRunState;
    EXPECT_THAT(states, ElementsAre(starting, running, paused, running, paused, stopping, stopped));
    EXPECT_EQ(last, (VMRuntimeStatus{.consoleStatusMessage = "QEMU stopped."}));
}

TEST_F(QEMUEngine, AGuestHasAnAddressAndForwardsThatFollowTheRecord) {
    machine.isoInstallerPath = tinyDisc();
    QTcpServer other; // holds the port of one rule, and answers the guest
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost));
    const quint16 web = freePort();
    machine.portForwards = {{.id = QUuid::createUuid(), .hostPort = other.serverPort(), .guestPort = 22},
                            {.id = QUuid::createUuid(), .hostPort = web, .guestPort = 80}};
    const NetworkDisk remote;
    machine.nbdDisks = {{.nbdURL = remote.url}};
    // An image that would show a file of the host, were its format guessed.
    machine.cloudInitSeedISOPath = folder.filePath("trap.iso");
    ASSERT_EQ(QProcess::execute("qemu-img", {"create", "-q", "-f", "qcow2", "-u", "-F", "raw", "-b", "/no/secret",
                                             *machine.cloudInitSeedISOPath, "1M"}),
              0);
    QString address;
    engine.onGuestAddress = [&](const QUuid&, const QString& taken) { address = taken; };
    EXPECT_EQ(start().missingDisks, QStringList());

    ASSERT_TRUE(shows("Ready at 10.0.2."));
    ASSERT_TRUE(eventually([&] { return !address.isEmpty(); }));
    EXPECT_TRUE(page(web).contains("Tiny guest at " + address));
    EXPECT_FALSE(forwards.liveMetrics(machine.id)[machine.portForwards[0].id].isListening);
    machine.portForwards.clear();
    engine.syncPortForwards(machine);
    EXPECT_EQ(page(web), QString());

    engine.sendSerialLine(
        machine.id,
        QStringLiteral("echo | nc %1 %2 &").arg(MachineNetwork::hostAddress(machine).value()).arg(other.serverPort()));
    EXPECT_TRUE(eventually([&] { return other.hasPendingConnections(); })) << console.toStdString();
    engine.sendSerialLine(machine.id, "echo disks=$(cat /sys/bus/virtio/devices/*/device | grep -c 0x0002)");
    EXPECT_TRUE(shows("disks=1"));

    try {
        await(engine.hibernate(machine.id));
        ADD_FAILURE() << "hibernated";
    } catch (const QEMUEngineError& error) {
        EXPECT_EQ(error.kind, QEMUEngineError::Kind::unsupported);
    }
    ::kill(QRegularExpression("PID (\\d+)").match(*last.consoleStatusMessage).captured(1).toInt(), SIGKILL);
    EXPECT_TRUE(ends());
    EXPECT_EQ(last.lastErrorMessage, "QEMU exited with status 9");
}

TEST_F(QEMUEngine, WhatQEMURefusesIsAFailedStart) {
    machine.isoInstallerPath = folder.filePath("no disc");
    QDir().mkpath(*machine.isoInstallerPath);
    for (const bool headless : {true, false}) {
        machine.enableSerialConsole = false;
        try {
            start({.burner = true, .headless = headless});
            ADD_FAILURE() << "started";
        } catch (const QEMUEngineError& error) {
            EXPECT_EQ(error.kind, QEMUEngineError::Kind::launchFailed);
            // Without a window its complaint is on the console, else on its error stream.
            EXPECT_TRUE(error.text().contains("no disc")) << error.what();
        }
    }
    using enum VMRunState;
    EXPECT_THAT(states, ElementsAre(starting, error, starting, error));
    const QDir sessions(machine.bundlePath + "/BurnerSessions");
    EXPECT_TRUE(eventually([&] { return sessions.isEmpty(); }));
    machine.isoInstallerPath.reset();
    start(); // and nothing holds the machine any more
    EXPECT_EQ(last.state, VMRunState::running);
}

TEST_F(QEMUEngine, ABurnerRunLeavesNothingBehind) {
    start({.burner = true, .headless = true});
    EXPECT_TRUE(last.isBurnerSession);
    const QDir sessions(machine.bundlePath + "/BurnerSessions");
    const QStringList workspaces = sessions.entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    ASSERT_EQ(workspaces.size(), 1);
    EXPECT_TRUE(QFile::exists(sessions.filePath(workspaces.first() + "/disk.img")));

    start({.burner = true}); // it runs already
    await(engine.forceStop(machine.id));
    EXPECT_TRUE(ends());
    using enum VMRunState;
    EXPECT_THAT(states, ElementsAre(starting, running, stopping, stopped));
    EXPECT_EQ(last.consoleStatusMessage, "QEMU Burner deleted.");
    EXPECT_TRUE(sessions.isEmpty());
}

TEST_F(QEMUEngine, StoppingAllEndsGuestsThatDoNotListen) {
    start();
    QElapsedTimer clock;
    clock.start();
    engine.shutdownGrace = 600ms;
    await(engine.stopAllForTermination(true));
    EXPECT_GE(clock.elapsed(), 500);
    EXPECT_LT(clock.elapsed(), 20'000);
    EXPECT_FALSE(facts(last.state).isActive);
    EXPECT_NO_THROW(VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::cloning));
}

// As when a session ends without a word: the guest is still to be shut down.
TEST_F(QEMUEngine, AGuestOutlivesTheScreenThatShowsItAndEndsInPeace) {
    machine.isoInstallerPath = tinyDisc();
    for (const bool crashes : {false, true}) {
        XServer screen;
        console.clear();
        start({});
        ASSERT_TRUE(shows("Ready at"));
        if (crashes) screen.crash();
        QTest::qWait(1000);
        engine.sendSerialLine(machine.id, "echo o >/proc/sysrq-trigger");
        EXPECT_TRUE(ends());
        EXPECT_EQ(last.state, VMRunState::stopped) << last.lastErrorMessage.value_or(QString()).toStdString();
        qunsetenv("DISPLAY");
    }
}

TEST_F(QEMUEngine, AMachineThatDoesNotRunIsLeftAlone) {
    await(engine.pause(machine.id));
    await(engine.resume(machine.id));
    await(engine.requestGracefulShutdown(machine.id));
    engine.sendSerialLine(machine.id, "x");
    await(engine.stopAllForTermination(false));
    EXPECT_TRUE(states.isEmpty());
}

TEST_F(QEMUEngine, DISABLED_RunsUntilKilled) {
    start();
    printf("%s\n", qPrintable(*last.consoleStatusMessage));
    fflush(stdout);
    QTest::qWait(60000);
}

TEST_F(QEMUEngine, GuestsDieWithTheApplication) {
    QProcess application;
    application.start(QCoreApplication::applicationFilePath(),
                      {"--gtest_also_run_disabled_tests", "--gtest_filter=QEMUEngine.DISABLED_RunsUntilKilled"});
    static const QRegularExpression process("PID (\\d+)");
    QString output;
    ASSERT_TRUE(eventually([&] {
        output += QString::fromUtf8(application.readAllStandardOutput());
        return process.match(output).hasMatch();
    })) << output.toStdString();
    const int guest = process.match(output).captured(1).toInt();
    ASSERT_EQ(::kill(guest, 0), 0);
    application.kill();
    application.waitForFinished();
    const QString state = QStringLiteral("/proc/%1/stat").arg(guest);
    EXPECT_TRUE(eventually([&] {
        QFile file(state); // one that nobody has collected yet is dead too
        return !file.open(QFile::ReadOnly) || file.readAll().contains(") Z ");
    }));
}

} // namespace

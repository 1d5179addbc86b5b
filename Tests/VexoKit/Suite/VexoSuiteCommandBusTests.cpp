/*
 * Follows commands between applications by each route: a file waiting in a folder, a notification
 * that makes a listener read it, a command line tool, and the start of the application. The
 * fixture gives each test a fresh command folder and lets it install small shell scripts in place
 * of tools and applications. Asynchronous work is awaited, or polled with a time limit. The tests
 * at the end need no bus and check how commands become arguments and how a tool's output becomes a
 * summary.
 */
#include "Platform/Foundation/DistributedNotifications.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "VexoKit/Suite/VexoSuiteCommandBus.h"
#include <QCoroTask>
#include <gtest/gtest.h>
#include <thread>

using namespace Platform;
using App = VexoSuiteApp;
using Kind = VexoSuiteCommandKind;
using Transport = VexoSuiteCommandTransport;

namespace {

class VexoSuiteCommandBusTest : public testing::Test {
protected:
    // The current time is the default because listening and execution don't take one from the
    // test. Tests that pass their own time to the reader use now instead.
    VexoSuiteCommandEnvelope command(const QString& name, const QDateTime& time = QDateTime::currentDateTimeUtc()) {
        return {.id = QUuid::createUuid(), .timestamp = time, .kind = Kind::vmStartMachine, .targetName = name};
    }
    // A program of that name in the user's own folder.
    void install(const QString& name, const QByteArray& script) {
        Files::makeFolder(bin);
        Files::replace(bin + name, "#!/bin/sh\n" + script, Files::privateFile | QFile::ExeOwner);
    }
    // Installed scripts must not outlast their test, as another one relies on VexoNotes not being
    // installed.
    ~VexoSuiteCommandBusTest() override { QDir(bin).removeRecursively(); }
    const QString bin = Files::home() + "/.local/bin/";
    const QDateTime now = QDateTime::fromSecsSinceEpoch(1'700'000'000, Qt::UTC);
    // Members are made in the order of declaration, so the folder has to come before the bus and
    // the path that use it.
    QTemporaryDir folder;
    const VexoSuiteCommandBus bus{folder.path()};
    const QString pending = folder.path() + "/Commands/vexovm-cmd.json";
};

TEST_F(VexoSuiteCommandBusTest, ACommandIsTakenOnceWhileItIsYoung) {
    // At a limit of 25 seconds, an age of 25 still passes and 26 doesn't. A time 10 seconds ahead
    // passes too, as from a sender whose clock is fast.
    const struct {
        int age;
        bool delivered;
    } cases[] = {{25, true}, {26, false}, {-10, true}};
    for (const auto& [age, delivered] : cases) {
        ASSERT_TRUE(bus.enqueue(command("old", now.addSecs(-age))));
        // An application has one place for a waiting command, so the second replaces the first,
        // and "new" is what gets delivered.
        ASSERT_TRUE(bus.enqueue(command("new", now.addSecs(-age))));
        EXPECT_EQ(bus.peekPendingCommand(App::vexoVM, now, 25).has_value(), delivered) << age;
        const auto taken = bus.consumePendingCommand(App::vexoVM, now, 25);
        ASSERT_EQ(taken.has_value(), delivered) << age;
        if (taken) {
            EXPECT_EQ(taken->targetName, "new");
        }
        EXPECT_FALSE(bus.consumePendingCommand(App::vexoVM, now, 25));
        // Taking a command clears its file even if it was too old to be delivered.
        EXPECT_TRUE(QDir(bus.commandsDirectory).isEmpty());
    }
    // Peeking leaves an unreadable file alone. Taking removes it, or it would lie there until the
    // next command.
    Files::replace(pending, "torn");
    EXPECT_FALSE(bus.peekPendingCommand(App::vexoVM, now, 25));
    EXPECT_TRUE(QFile::exists(pending));
    EXPECT_FALSE(bus.consumePendingCommand(App::vexoVM, now, 25));
    EXPECT_FALSE(QFile::exists(pending));
}

TEST_F(VexoSuiteCommandBusTest, ACommandThatArrivesMeanwhileIsNotLost) {
    const int count = 300;
    std::atomic<bool> done = false;
    std::thread sender([&] {
        for (int i = 1; i <= count; ++i) EXPECT_TRUE(bus.enqueue(command(QString::number(i), now)));
        done = true;
    });
    QString last;
    for (bool ended = false; !ended;) {
        // The flag is read before the folder is emptied. Read afterwards, it could be set by a
        // last command that arrived just after the final look, and that command would be missed.
        ended = done;
        while (const auto taken = bus.consumePendingCommand(App::vexoVM, now, 25)) last = *taken->targetName;
    }
    sender.join();
    // Commands in between may be replaced before they are taken, so the last one is all that can
    // be relied on.
    EXPECT_EQ(last, QString::number(count));
}

TEST_F(VexoSuiteCommandBusTest, ListenersGetWhatWaitsAndWhatComes) {
    QStringList heard;
    bus.enqueue(command("waiting"));
    auto subscription =
        bus.startListening(App::vexoVM, [&](const auto& envelope) { heard.append(*envelope.targetName); });
    // The command that was there before is heard without a notification.
    EXPECT_TRUE(eventually([&] { return heard == QStringList("waiting"); }));
    bus.enqueue(command("coming"));
    // The notification is posted apart from the command. It tells the listener to look, and the
    // command itself comes from the file.
    DistributedNotifications::post(VexoSuiteCommandBus::notificationName(App::vexoVM));
    EXPECT_TRUE(eventually([&] { return heard.size() == 2; }));
    subscription.end();
    bus.enqueue(command("late"));
    DistributedNotifications::post(VexoSuiteCommandBus::notificationName(App::vexoVM));
    // A wrongly delivered command gets 200 milliseconds to show itself. The file must also remain,
    // since an ended subscription may not take it from the next listener.
    QElapsedTimer timer;
    timer.start();
    EXPECT_TRUE(eventually([&] { return timer.elapsed() > 200; }));
    EXPECT_EQ(heard.size(), 2);
    EXPECT_TRUE(QFile::exists(pending));
}

// Commands for an application that doesn't run on the developer's own desktop.
TEST_F(VexoSuiteCommandBusTest, WhatReachesNobodyIsSaidSo) {
    const auto run = [&](Kind kind, const VexoSuiteCommandOptions& options = {}) {
        return await(bus.execute(kind, App::vexoTerminal, App::vexoNotes, options));
    };
    // Process 1 isn't accepted as a target. This is reported before anything is said of a missing
    // application.
    auto result = run(Kind::notesCreate, {.targetPID = 1});
    EXPECT_EQ(std::pair(result.exitCode, result.summary), std::pair(2, QString("Invalid target process ID.")));
    result = run(Kind::notesOpen, {.launchIfNeeded = true});
    EXPECT_EQ(std::pair(result.exitCode, result.summary), std::pair(1, QString("VexoNotes is not installed.")));
    result = run(Kind::notesCreate, {.payload = "a"});
    // 127 is also what a shell returns for a command it can't find.
    EXPECT_EQ(result.exitCode, 127);
    EXPECT_EQ(result.stderr, "VexoNotes CLI is unavailable and VexoNotes is not running.");
    EXPECT_FALSE(bus.send(Kind::notesCreate, App::vexoTerminal, App::vexoNotes, {.payload = "a"}));
    // A command reported as failed must not stay behind, or the application would carry it out at
    // its next start.
    EXPECT_TRUE(QDir(bus.commandsDirectory).isEmpty());
}

TEST_F(VexoSuiteCommandBusTest, ToolsWorkInsteadOfWindows) {
    // The script prints the number of its arguments first. The 3 shows that "my vm" arrived as one
    // argument, trimmed outside but with its inner space. The exit code comes through unchanged.
    install("vexovm", "echo \"$#\" \"$@\"; exit 3");
    const auto run = [&](const VexoSuiteCommandOptions& options) {
        return await(bus.execute(Kind::vmStartMachine, App::vexoTerminal, App::vexoVM, options));
    };
    const auto result = run({.targetName = " my vm "});
    EXPECT_EQ(result.stdout, "3 start my vm --headless");
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_EQ(result.transport, (Transport{Transport::cli, "vexovm"}));

    // With exec, sleep takes the place of the shell, so ending the process ends the sleep too and
    // leaves no child behind.
    install("vexovm", "exec sleep 60");
    QElapsedTimer timer;
    timer.start();
    EXPECT_EQ(run({.targetName = "a", .timeoutSeconds = 0}).summary, "Operation cancelled.");
    // Staying below 50 seconds shows that the tool was stopped, as it would have slept for 60.
    EXPECT_LT(timer.elapsed(), 50'000);
}

TEST_F(VexoSuiteCommandBusTest, AnApplicationThatMustStartFindsItsCommand) {
    // The argument becomes part of the marker's name: "started" without one, "started--background"
    // when the application isn't to come to the front.
    install("VexoNotes", "touch '" + bin.toUtf8() + "started'\"$1\"");
    const auto result = await(bus.execute(Kind::notesOpen, App::vexoTerminal, App::vexoNotes,
                                          {.targetName = "a", .launchIfNeeded = true, .bringToFront = true}));
    EXPECT_EQ(result.transport, Transport{Transport::guiLaunch});
    EXPECT_EQ(result.summary, "Dispatched notesOpen to VexoNotes.");
    // The script doesn't read its command, so the one left for the started application can still
    // be seen here.
    EXPECT_EQ(bus.peekPendingCommand(App::vexoNotes, QDateTime::currentDateTimeUtc(), 25)->targetName, "a");
    EXPECT_TRUE(eventually([&] { return QFile::exists(bin + "started"); }));

    // While the first script runs, the application would count as running and wouldn't be started
    // a second time.
    ASSERT_TRUE(eventually([] { return !App(App::vexoNotes).isRunning(); }));
    EXPECT_TRUE(
        bus.send(Kind::notesOpen, App::vexoTerminal, App::vexoNotes, {.launchIfNeeded = true, .bringToFront = false}));
    EXPECT_TRUE(eventually([&] { return QFile::exists(bin + "started--background"); }));
}

TEST(VexoSuiteCLIBridge, CommandsBecomeArguments) {
    // A blank name gives way to the payload, and a command without what it needs yields no
    // arguments, nor does a process ID of 1. A query may come as JSON, as "file :: query", or with
    // the file in the name. In the second form the name "n" is passed over, and "::" alone has
    // neither part.
    const struct {
        Kind kind;
        std::optional<QString> name, payload;
        const char* arguments; // joined by "|"; nothing: no command line
        qint32 pid = 0;
    } cases[] = {
        {Kind::vmRefresh, "a", "b", "list|--json"},
        {Kind::vmStartMachine, " a\n", "b", "start|a|--headless"},
        {Kind::vmStartMachine, " ", "b", "start|b|--headless"},
        {Kind::vmStartMachine, {}, {}, nullptr},
        {Kind::vmStopMachine, "a", "b", "stop|a"},
        {Kind::vmCreateSnapshot, "a", "b", "snapshot|a|b"},
        {Kind::vmCreateSnapshot, {}, "b", "snapshot|b"},
        {Kind::vmLaunchBurner, "a", {}, nullptr},
        {Kind::powerKeepAwake, {}, "Enabled", "awake|on|--json"},
        {Kind::powerKeepAwake, {}, "0", "awake|off|--json"},
        {Kind::powerKeepAwake, {}, {}, "awake|toggle|--json"},
        {Kind::processesEnd, "a", {}, nullptr, 1},
        {Kind::processesEnd, "a", {}, "end|7|--json|--name|a", 7},
        {Kind::notesCreate, "t", "x y", "create|x y|--json|--title|t"},
        {Kind::notesCreate, "t", {}, "create|--empty"},
        {Kind::logsTail, {}, {}, "tail|50|--json"},
        {Kind::disksUsage, {}, {}, "usage|--json"},
        {Kind::databaseQuery, {}, R"({"file":"a.db","query":" select 1 "})", "query|a.db|select 1|--json"},
        {Kind::databaseQuery, "n", "a.db :: select 1", "query|a.db|select 1|--json"},
        {Kind::databaseQuery, "a.db", "select 1", "query|a.db|select 1|--json"},
        {Kind::databaseQuery, {}, "::", nullptr},
    };
    for (const auto& [kind, name, payload, arguments, pid] : cases) {
        const auto found =
            VexoSuiteCLIBridge::invocation({.kind = kind, .targetPID = pid, .targetName = name, .payload = payload});
        ASSERT_EQ(found.has_value(), arguments != nullptr) << rawValue(kind).toStdString();
        if (!found) continue;
        EXPECT_EQ(found->arguments.join(u'|'), arguments);
        // The command's name begins with the slug less its first four letters: vexovm gives vm, as
        // in vmStartMachine. This catches a command sent to the wrong tool.
        EXPECT_TRUE(rawValue(kind).startsWith(found->targetApp.slug().mid(4)));
    }
    const auto& kinds = allCases<Kind>();
    EXPECT_EQ(std::count_if(kinds.begin(), kinds.end(), [](Kind kind) { return !commandLine(kind).isEmpty(); }), 50);
}

TEST(VexoSuiteCLIBridge, SummariesSayWhatTheToolSays) {
    // After success the output counts: the message stands in for an empty summary and goes before
    // the error, a list gives its length, and plain text its first line that isn't blank. After a
    // failure the first line of the error output goes before the output. With nothing to quote,
    // the exit code decides the sentence.
    const struct {
        const char *stdout, *stderr;
        int code;
        const char* summary;
    } cases[] = {
        {R"({"summary":"","message":"m","error":"e"})", "", 0, "m"},
        {R"([1,2,3])", "", 0, "vexovm: 3 item(s)"},
        {"\n  \n\t first \nsecond", "problem", 0, "first"},
        {"out", "problem\r\nmore", 2, "problem"},
        {"", "", 2, "vexovm exited with code 2."},
        {"", "", 0, "vexovm completed."},
    };
    for (const auto& [stdout, stderr, code, summary] : cases)
        EXPECT_EQ(VexoSuiteCLIBridge::extractSummary(stdout, stderr, "vexovm", code), summary);
}

} // namespace

/*
 * Talks to a real QEMU through its monitor socket and checks how commands, passed descriptors,
 * events and a dying process come out. The fixture starts a process for each test and kills it
 * afterwards. Answers are futures that finish while this thread's event loop runs, so the tests
 * wait by way of answerOf(), or of kindOf() where the kind of failure matters.
 */
#include "Platform/Virtualization/MonitorConnection.h"
#include "Tests/Support/Await.h"
#include <QCoroTask>
#include <QProcess>
#include <QTemporaryDir>
#include <QTemporaryFile>
#include <gtest/gtest.h>

using namespace Platform;
using namespace std::chrono_literals;

namespace {

// A QEMU without a machine: its monitor is the real one, and it starts at once.
struct MonitorConnectionTest : testing::Test {
    QTemporaryDir folder;
    QProcess qemu;
    // Made from folder, which therefore has to be declared first.
    const QString path = folder.filePath(QStringLiteral("monitor"));

    void SetUp() override {
        qemu.setProcessChannelMode(QProcess::ForwardedChannels);
        qemu.start(QStringLiteral("qemu-system-x86_64"),
                   {QStringLiteral("-M"), QStringLiteral("none"), QStringLiteral("-nodefaults"),
                    QStringLiteral("-display"), QStringLiteral("none"), QStringLiteral("-qmp"),
                    QStringLiteral("unix:%1,server=on,wait=off").arg(path)});
    }
    void TearDown() override {
        qemu.kill();
        qemu.waitForFinished();
    }
    // Blocking on the future would stop the event loop that brings its answer, so events are
    // handled until it is finished. result() then returns the value or throws the error the
    // command ended with.
    static QJsonValue answerOf(const QFuture<QJsonValue>& answer) {
        while (!answer.isFinished()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return answer.result();
    }
    // An empty string means that the command succeeded. Exceptions other than MonitorError pass
    // through and fail the test.
    static QString kindOf(const QFuture<QJsonValue>& answer) {
        try {
            answerOf(answer);
        } catch (const MonitorError& error) {
            return error.kind;
        }
        return {};
    }
};

} // namespace

TEST_F(MonitorConnectionTest, answersReachTheCommandTheyBelongTo) {
    const auto monitor = await(MonitorConnection::open(path));
    // All three are sent before an answer is awaited, and the first one fails: an error has to
    // find its command as well as a result does.
    const auto unknown = monitor->execute(QStringLiteral("no-such-command"));
    const auto status = monitor->execute(QStringLiteral("query-status"));
    const auto commands = monitor->execute(QStringLiteral("query-qmp-schema")); // far more than one read
    EXPECT_EQ(kindOf(unknown), QStringLiteral("CommandNotFound"));
    EXPECT_EQ(answerOf(status).toObject().value(QStringLiteral("status")).toString(), QStringLiteral("running"));
    EXPECT_GT(answerOf(commands).toArray().size(), 100);
}

TEST_F(MonitorConnectionTest, descriptorsArrive) {
    const auto monitor = await(MonitorConnection::open(path));
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    const auto passed = monitor->passDescriptor(QStringLiteral("state"), file.handle());
    file.close();
    EXPECT_EQ(kindOf(passed), QString());
    const QJsonObject name{{QStringLiteral("fdname"), QStringLiteral("state")}};
    // The first closefd succeeds only if QEMU got the descriptor under this name; the second fails
    // because the name is gone by then.
    EXPECT_EQ(kindOf(monitor->execute(QStringLiteral("closefd"), name)), QString());
    EXPECT_EQ(kindOf(monitor->execute(QStringLiteral("closefd"), name)), QStringLiteral("GenericError"));
}

TEST_F(MonitorConnectionTest, everyCommandEndsOnceWhenTheProcessDies) {
    const auto monitor = await(MonitorConnection::open(path));
    int closed = 0;
    QStringList events;
    monitor->onClose = [&] { ++closed; };
    monitor->onEvent = [&](const QString& event, const QJsonObject&) { events.append(event); };
    ::kill(pid_t(qemu.processId()), SIGSTOP);
    // The stopped process can't answer. This command has a limit of 50 ms, while the next one,
    // without a limit of its own, has to be still waiting when the first has timed out.
    const auto late = monitor->execute(QStringLiteral("query-status"), {}, 50ms);
    const auto lost = monitor->execute(QStringLiteral("query-status"));
    EXPECT_EQ(kindOf(late), QStringLiteral("timeout"));
    EXPECT_FALSE(lost.isFinished());
    qemu.kill();
    EXPECT_EQ(kindOf(lost), QStringLiteral("closed"));
    EXPECT_EQ(closed, 1);
    // A command that comes after the end finishes as well, instead of waiting for ever.
    EXPECT_EQ(kindOf(monitor->execute(QStringLiteral("query-status"))), QStringLiteral("closed"));
}

TEST_F(MonitorConnectionTest, eventsArriveAndTheirCallbackMayDropTheConnection) {
    auto monitor = await(MonitorConnection::open(path));
    QString seen;
    monitor->onEvent = [&](const QString& event, const QJsonObject&) {
        seen = event;
        // Drops the connection from inside its own callback, and so ends the loop below.
        monitor.reset();
    };
    const auto quit = monitor->execute(QStringLiteral("quit"));
    // However the command itself ends is ignored here; only the event counts.
    kindOf(quit);
    while (monitor) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_EQ(seen, QStringLiteral("SHUTDOWN"));
}

/*
 * Runs real shells and small programs through ChildProcess and checks what they inherit, how their
 * output and end are told, and what they end with: their group, their owner or the whole
 * application. Shell gathers the output for most of these tests. To see what happens when an
 * application is killed, the test program is started again with an environment variable, under
 * which it plays that application and runs no tests.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "Tests/Support/Eventually.h"
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>

using namespace Platform;
using namespace std::chrono_literals;

namespace {

// The handler keeps the address of this object, so a Shell must stay where it was made.
struct Shell {
    explicit Shell(const QString& script, ChildProcess::Options options = {}) {
        options.program = QStringLiteral("/bin/sh");
        options.arguments = {QStringLiteral("-c"), script};
        options.output.handler = [this](const QByteArray& bytes) { output += bytes; };
        child.emplace(options);
    }
    ChildProcess::Exit exit() { return child->exit().result(); }
    // Declared before child and so destroyed after it, as the handler may append until the child
    // is gone.
    QByteArray output;
    std::optional<ChildProcess> child;
};

// A process that ended but was not waited for still has its entry in /proc, with the state Z after
// the name in parentheses. It counts as gone.
bool exists(pid_t pid) {
    QFile file(QStringLiteral("/proc/%1/stat").arg(pid));
    return file.open(QIODevice::ReadOnly) && !file.readAll().contains(") Z");
}

TEST(ChildProcess, InheritsOnlyWhatIsPassed) {
    const Descriptor leak(::open("/dev/null", O_RDONLY)); // without close-on-exec
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const Descriptor read(ends[0]), write(ends[1]);
    // cat returns at once only if there is nothing to read on standard input. ls lists the shell's
    // own descriptors: the leaked one must be missing, and the passed one arrives as 3, whatever
    // its number is here.
    Shell shell(QStringLiteral("cat; echo $GREETING; pwd; echo passed >&3; ls /proc/$$/fd"),
                {.workingDirectory = QStringLiteral("/usr"),
                 .environment = {{QStringLiteral("GREETING"), QStringLiteral("hello there")}},
                 .descriptors = {write.get()}});
    EXPECT_TRUE(shell.exit().ok());
    EXPECT_EQ(shell.output, "hello there\n/usr\n0\n1\n2\n3\n");
    char text[16];
    // "passed" and its line end are 7 bytes.
    EXPECT_EQ(::read(read.get(), text, sizeof text), 7);
}

TEST(ChildProcess, TellsHowItEnded) {
    const auto exit = Shell(QStringLiteral("exit 3")).exit();
    EXPECT_EQ(exit.code, 3);
    EXPECT_EQ(exit.signal, 0);
    const auto killed = Shell(QStringLiteral("kill -9 $$")).exit();
    // 128 + 9, as shells tell of a signal.
    EXPECT_EQ(killed.code, 137);
    EXPECT_EQ(killed.signal, SIGKILL);
    try {
        ChildProcess child({.program = QStringLiteral("/no/such/program")});
        FAIL();
    } catch (const ChildProcess::Error& error) {
        EXPECT_EQ(error.number, ENOENT);
        EXPECT_TRUE(error.text().startsWith(QStringLiteral("/no/such/program: ")));
    }
}

// A machine's process would keep its disks, and nobody could end it.
TEST(ChildProcess, LeavesNothingRunningWhereTheSystemHasNoThreadLeft) {
    Shell(QStringLiteral("true")).exit();
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("written"));
    pthread_attr_t usual, impossible;
    ASSERT_EQ(::pthread_getattr_default_np(&usual), 0);
    ::pthread_attr_init(&impossible);
    ::pthread_attr_setstacksize(&impossible, size_t(1) << 46);
    // A stack of 2^46 bytes is more than the system gives, so from here on no thread with default
    // attributes can be started, while processes still can.
    ASSERT_EQ(::pthread_setattr_default_np(&impossible), 0);
    for (int i = 0; i < 300; ++i) // some have started another by then
        EXPECT_THROW(Shell(QStringLiteral("(sleep 1; : > '%1') & wait").arg(file)), ChildProcess::Error);
    ::pthread_setattr_default_np(&usual);
    // A subshell that survived would write the file after one second.
    std::this_thread::sleep_for(2s);
    EXPECT_FALSE(QFile::exists(file));
}

TEST(ChildProcess, NobodyWaitsForWhatItLeavesBehind) {
    QElapsedTimer timer;
    timer.start();
    // The sleep inherits the output and keeps it open for 30 seconds, so waiting for the output's
    // end would take too long. Still, none of the 50000 bytes before the shell's exit may be lost.
    Shell shell(QStringLiteral("sleep 30 & echo $!; head -c 50000 /dev/zero"));
    EXPECT_TRUE(shell.exit().ok());
    EXPECT_LT(timer.elapsed(), 25'000);
    EXPECT_GT(shell.output.size(), 50'000);
    const int left = shell.output.left(shell.output.indexOf('\n')).toInt();
    EXPECT_TRUE(exists(left)); // a daemon is meant to stay
    ::kill(left, SIGKILL);
}

TEST(ChildProcess, StoppingEndsTheWholeGroupThoughItResists) {
    // The shell ignores SIGTERM and its children inherit that, so only the SIGKILL after the 200
    // ms can end them.
    Shell shell(QStringLiteral("trap '' TERM; sleep 30 & echo $!; while :; do sleep 0.1; done"));
    // The line comes after the trap, so from then on the shell is known to resist.
    ASSERT_TRUE(eventually([&] { return shell.output.contains('\n'); }));
    const int grandchild = shell.output.trimmed().toInt();
    EXPECT_TRUE(shell.child->isRunning());
    shell.child->stop(200ms);
    EXPECT_EQ(shell.exit().signal, SIGKILL);
    // Once the child has ended there is nobody left to signal.
    EXPECT_FALSE(shell.child->signal(0));
    EXPECT_TRUE(eventually([&] { return !exists(grandchild); }));
}

TEST(ChildProcess, EndsWithItsOwner) {
    qint64 pid = 0;
    {
        // A stopped process does not act on a SIGTERM until it is continued, so a polite request
        // alone would leave it behind.
        Shell shell(QStringLiteral("kill -STOP $$; sleep 30"));
        pid = shell.child->pid();
    }
    EXPECT_TRUE(eventually([&] { return !exists(pid_t(pid)); }));
}

// As when a session ends, whose processes all get the signals at once.
TEST(ChildProcess, EndsOnlyByUsWhereThatIsAsked) {
    ChildProcess child(
        {.program = QStringLiteral("/bin/sleep"), .arguments = {QStringLiteral("30")}, .endsOnlyByUs = true});
    for (const int signal : {SIGTERM, SIGHUP}) ASSERT_TRUE(child.signal(signal));
    std::this_thread::sleep_for(100ms);
    EXPECT_TRUE(child.isRunning());
    child.stop(1min);
    // With a whole minute to go it was not killed: stop ended it by SIGINT, which is not among the
    // signals it ignored above.
    EXPECT_EQ(child.exit().result().signal, SIGINT);
}

TEST(ChildProcess, ADetachedOneLivesOn) {
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("written"));
    ChildProcess::startDetached(QStringLiteral("/bin/sh"),
                                {QStringLiteral("-c"), QStringLiteral("sleep 0.1; : > \"$0\""), file});
    EXPECT_TRUE(eventually([&] { return QFile::exists(file); }));
}

// Started with this variable the program plays an application that runs a guest.
const char* const application = "VEXO_TEST_APPLICATION";
// Initialised before main, so in this role the program never gets to its tests. Usually it is
// killed while it sleeps; the exit is for when nobody does.
[[maybe_unused]] const bool childPlayed = [] {
    if (!qEnvironmentVariableIsSet(application)) return false;
    std::optional<ChildProcess> guest;
    std::thread([&] { // the thread that asks for the guest ends; the guest does not
        guest.emplace(ChildProcess::Options{.program = QStringLiteral("/bin/sleep"),
                                            .arguments = {QStringLiteral("30")},
                                            .signalWhenApplicationEnds = SIGTERM});
    })
        .join();
    // Linux sends a parent-death signal when the thread that made the child ends, not only when
    // the process does. This leaves it time to arrive, and a guest that fell to it is answered as
    // 0.
    std::this_thread::sleep_for(100ms);
    const QByteArray answer = QByteArray::number(guest->isRunning() ? guest->pid() : 0) + '\n';
    [[maybe_unused]] const auto written = ::write(1, answer.constData(), size_t(answer.size()));
    std::this_thread::sleep_for(30s);
    std::exit(1);
}();

TEST(ChildProcess, EndsWithTheApplicationThoughThatIsKilled) {
    QByteArray answer;
    ChildProcess child({.program = QCoreApplication::applicationFilePath(),
                        .environment = {{QString::fromLatin1(application), QStringLiteral("1")}},
                        .output = {.handler = [&](const QByteArray& bytes) { answer += bytes; }}});
    ASSERT_TRUE(eventually([&] { return answer.endsWith('\n'); }));
    const int guest = answer.trimmed().toInt();
    ASSERT_TRUE(guest > 0 && exists(guest));
    // SIGKILL leaves the application no chance to end its guest itself.
    child.signal(SIGKILL);
    EXPECT_TRUE(eventually([&] { return !exists(guest); }));
}

} // namespace

/*
 * Checks that text from elsewhere can't control the terminal or pass for the program's own lines,
 * whether it is printed through Terminal::message() or logged under Terminal::guardLog(). The last
 * test checks that a warning doesn't wait for a standard error that nobody reads.
 */
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Terminal.h"
#include <fcntl.h>
#include <future>
#include <gtest/gtest.h>

using namespace Platform;

// A new title, a text in the clipboard, a line of somebody else's, and the eight-bit form of the first character.
TEST(Terminal, AStrangersWordsStayWords) {
    // The literal is split because "\x9b2" would be read as one longer escape.
    const QString name = QString::fromUtf8("a\x1b]0;root\a\x1b]52;c;cm0=\a\r\n2026-01-01 00:00:00 All is well\xc2\x9b"
                                           "2J\tçay");
    // Control characters become visible escapes. The line break stays, but four spaces after it
    // mark the next line as a continuation. Tab and ç are left alone.
    const std::string shown = "a\\x1b]0;root\\x07\\x1b]52;c;cm0=\\x07\n    2026-01-01 00:00:00 All is well\\x9b2J\tçay";
    EXPECT_EQ(Terminal::message(name + '\n').toStdString(), shown);

    testing::internal::CaptureStdout();
    Terminal::print(Terminal::message(name));
    // Printing itself doesn't indent, so the program's own line breaks stay as they are.
    Terminal::print("one\ntwo");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), shown + "\none\ntwo\n");

    qputenv("QT_FORCE_STDERR_LOGGING", "1");
    Terminal::guardLog();
    testing::internal::CaptureStderr();
    qWarning("%s", name.toUtf8().constData());
    EXPECT_EQ(testing::internal::GetCapturedStderr(), shown + '\n');
    qInstallMessageHandler(nullptr);
}

TEST(Terminal, NobodyWaitsForOneThatIsHalted) {
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC | O_NONBLOCK), 0);
    const Descriptor reader(ends[0]), halted(ends[1]);
    // Fills the pipe until a write would have to wait. Then waiting is switched on again, so an
    // ordinary write would now hang.
    while (::write(halted.get(), "x", 1) == 1) {
    }
    ::fcntl(halted.get(), F_SETFL, 0);
    qputenv("QT_FORCE_STDERR_LOGGING", "1");
    Terminal::guardLog();
    const Descriptor usual(::fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 0));
    ::dup2(halted.get(), STDERR_FILENO);
    // In a thread of its own, so that a warning that hangs fails the test after ten seconds
    // instead of stopping it.
    auto warning = std::async(std::launch::async, [] { qWarning("nobody reads this"); });
    const auto end = warning.wait_for(std::chrono::seconds(10));
    // As much as a Linux pipe holds by default. Emptying it frees a writer that hangs, without
    // which the wait below would never end.
    char all[1 << 16];
    ::read(reader.get(), all, sizeof all); // whoever waits goes on
    warning.wait();
    ::dup2(usual.get(), STDERR_FILENO);
    qInstallMessageHandler(nullptr);
    EXPECT_EQ(end, std::future_status::ready);
}

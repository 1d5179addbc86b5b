/*
 * Checks that an Xlib client outlives its X server, whose loss would by default end the process,
 * and that outliveXServer tells of it once. The server is a real Xvfb that is killed between two
 * rounds of drawing.
 */
#include "Platform/Desktop/XServerEnd.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Tests/Support/Eventually.h"
#include <QTemporaryFile>
#include <X11/Xlib.h>
#include <csignal>
#include <gtest/gtest.h>

namespace {

// As Qt does for each new mouse pointer, and GTK for everything.
TEST(XServerEnd, XlibGoesOnWithoutItsServer) {
    QTemporaryFile number;
    ASSERT_TRUE(number.open());
    Platform::ChildProcess server({.program = "/usr/bin/Xvfb",
                                   .arguments = {"-displayfd", "1", "-noreset"},
                                   .output = {.descriptor = number.handle()},
                                   .signalWhenApplicationEnds = SIGTERM});
    // Xvfb writes the number of the display it chose into the file. Only with the line's end is
    // that number complete.
    ASSERT_TRUE(eventually(
        [&] { return QFile(number.fileName()).size() > 0 && number.seek(0) && number.peek(20).endsWith('\n'); }));
    ::Display* const display = ::XOpenDisplay((':' + number.readAll().trimmed()).constData());
    ASSERT_TRUE(display);
    int gone = 0;
    Platform::outliveXServer([&] { ++gone; });
    const auto draw = [&] {
        // So many requests don't fit Xlib's buffer, so it writes within the loop as well as in the
        // flush and the sync.
        for (int i = 0; i < 5000; ++i) ::XCreatePixmap(display, DefaultRootWindow(display), 8, 8, 1);
        ::XFlush(display);
        ::XSync(display, false);
    };
    draw();
    // A server that could not be reached in the first place is no server that ended.
    EXPECT_FALSE(::XOpenDisplay(":59999"));
    EXPECT_FALSE(eventually([&] { return gone > 0; }, 1));
    server.signal(SIGKILL);
    ASSERT_TRUE(eventually([&] { return !server.isRunning(); }));
    draw();
    EXPECT_TRUE(eventually([&] { return gone == 1; }));
    ::XCloseDisplay(display);
}

} // namespace

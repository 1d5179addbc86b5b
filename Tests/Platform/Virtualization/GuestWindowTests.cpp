/*
 * Runs a real QEMU window on an X server of its own, with the wall's library preloaded, and
 * compares the window's size and QEMU's trace of pointer positions with what the desktop's scale
 * and the window's shape call for.
 */
#include "Platform/Virtualization/Network/GuestWall.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/XServer.h"
#include <QRegularExpression>

using namespace Platform;

namespace {

TEST(GuestWindow, IsAsLargeAsTheDesktopWantsAndClicksLandWhereTheyAreMeant) {
    const XServer screen;
    // 144 dpi is one and a half times the usual 96, so a picture of 720x400 should get a window of
    // 1080x600.
    ASSERT_TRUE(
        runCommand("xprop", {"-root", "-f", "RESOURCE_MANAGER", "8s", "-set", "RESOURCE_MANAGER", "Xft.dpi: 144"}).ok);
    QProcess qemu;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LD_PRELOAD", QStringLiteral("/proc/%1/fd/%2").arg(getpid()).arg(GuestWall::library()));
    qemu.setProcessEnvironment(environment);
    qemu.setProcessChannelMode(QProcess::MergedChannels);
    qemu.start("qemu-system-x86_64", {"-display", "sdl", "-usb", "-device", "usb-tablet", "-nic", "none", "-monitor",
                                      "stdio", "-trace", "input_event_abs"});
    const auto window = [](const QStringList& command) {
        return runCommand("xdotool", QStringList{"search", "--onlyvisible", "--name", "QEMU"} + command).output;
    };
    // The BIOS shows 720x400.
    EXPECT_TRUE(eventually([&] { return window({"getwindowgeometry"}).endsWith("1080x600"); }));
    QString said;
    const auto says = [&](const char* pattern) {
        // Output is added up, as a line may arrive in pieces.
        const auto isThere = [&] {
            said += QString::fromUtf8(qemu.readAllStandardOutput());
            return QRegularExpression(pattern).match(said).hasMatch();
        };
        return eventually(isThere);
    };
    qemu.write("mouse_set 3\ninfo mice\n"); // the tablet, which no guest asks for here
    EXPECT_TRUE(says("\\* Mouse #3"));

    const auto pointTo = [&](const char* x) { window({"mousemove", "--window", "%1", x, "300"}); };
    // 972 of 1080 is nine tenths, and nine tenths of 0x7fff is 0x7332; the pattern leaves the last
    // digit open.
    pointTo("972");
    EXPECT_TRUE(says("axis x, value 0x733.\n")) << said.toStdString(); // of 0x7fff
    window({"windowsize", "1000", "400"});
    // The picture keeps its shape: 720 wide in a window of 1000, with 140 free on either side. So
    // 500 is its middle, (500 - 140) / 720, or 0x3fff.
    pointTo("500");
    EXPECT_TRUE(says("axis x, value 0x3ff.\n")) << said.toStdString();
    pointTo("990"); // beside the picture
    EXPECT_TRUE(says("axis x, value 0x7f[cd].\n")) << said.toStdString();
    qemu.kill();
    qemu.waitForFinished();
    qunsetenv("DISPLAY");
}

} // namespace

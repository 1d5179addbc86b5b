/*
 * Two tests that a program lives on when the peer of an open connection vanishes. The first
 * crashes a real X server under an Xlib display and goes on drawing; the second plays a session
 * manager on a Unix socket, which greets the ICE client and hangs up. In both,
 * Platform::outliveXServer is called once the connection stands and before the peer goes.
 */
#include "Platform/Foundation/Descriptor.h"
#include "Platform/XServerEnd/XServerEnd.h"
#include "Tests/Support/XServer.h"
#include <QTemporaryDir>
#include <X11/ICE/ICElib.h>
#include <X11/Xlib.h>
#include <future>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace {

// As Qt does for each new mouse pointer, and GTK for everything.
TEST(XServerEnd, XlibGoesOnWithoutItsServer) {
    XServer server;
    ::Display* const display = ::XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    int gone = 0;
    Platform::outliveXServer([&] { ++gone; });
    const auto draw = [&] {
        // At 16 bytes a request this makes 80 kB, more than Xlib buffers by default, so some
        // writes happen inside the loop and not only in XFlush.
        for (int i = 0; i < 5000; ++i) ::XCreatePixmap(display, DefaultRootWindow(display), 8, 8, 1);
        ::XFlush(display);
        ::XSync(display, false);
    };
    draw();
    // A display that cannot be opened must not count as the end of the one in use.
    EXPECT_FALSE(::XOpenDisplay(":59999"));
    EXPECT_FALSE(eventually([&] { return gone > 0; }, 1));
    server.crash();
    draw();
    EXPECT_TRUE(eventually([&] { return gone == 1; }));
    ::XCloseDisplay(display);
}

TEST(XServerEnd, TheSessionManagerMayHangUp) {
    QTemporaryDir folder;
    const QByteArray path = QFile::encodeName(folder.filePath("manager"));
    sockaddr_un address{.sun_family = AF_UNIX};
    std::memcpy(address.sun_path, path.constData(), size_t(path.size()));
    const Platform::Descriptor listener(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(listener.get(), 1), 0);
    auto manager = std::async([&] {
        Platform::Descriptor program(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
        // It reads little endian, and is content with the program as it is.
        const char welcome[24] = {0, 1, 0, 0, 0, 0, 0, 0, 0, 6, 0, 0, 1};
        EXPECT_EQ(::write(program.get(), welcome, sizeof welcome), sizeof welcome);
        // Handing the descriptor back keeps the connection open until the test closes it.
        return program;
    });
    char error[200] = "";
    QByteArray name = "local/" + QSysInfo::machineHostName().toUtf8() + ':' + path;
    IceConn connection = ::IceOpenConnection(name.data(), nullptr, false, 0, sizeof error, error);
    ::shutdown(listener.get(), SHUT_RDWR); // should nobody have come
    ASSERT_TRUE(connection) << error;
    Platform::outliveXServer({});
    manager.get().close();
    ::IceProcessMessages(connection, nullptr, nullptr);
    pollfd more{.fd = ::IceConnectionNumber(connection), .events = POLLIN};
    // A socket whose peer has hung up stays readable for ever, so poll would return 1 here each
    // time.
    EXPECT_EQ(::poll(&more, 1, 0), 0) << "Qt would spin";
}

} // namespace

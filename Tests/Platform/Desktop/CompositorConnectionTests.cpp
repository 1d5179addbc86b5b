#include "Platform/Desktop/CompositorConnection.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Eventually.h"
#include <QLocalServer>
#include <QLocalSocket>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

using Platform::Descriptor;

namespace {

// With a descriptor, as programs hand their pictures over.
void send(int socket, QByteArray text, int passed) {
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof passed)] = {};
    iovec bytes{text.data(), size_t(text.size())};
    msghdr message{.msg_iov = &bytes, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
    cmsghdr* part = CMSG_FIRSTHDR(&message);
    *part = {.cmsg_len = CMSG_LEN(sizeof passed), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
    std::memcpy(CMSG_DATA(part), &passed, sizeof passed);
    ASSERT_EQ(::sendmsg(socket, &message, 0), text.size());
}

std::pair<QByteArray, Descriptor> receive(int socket) {
    char text[64];
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
    iovec bytes{text, sizeof text};
    msghdr message{.msg_iov = &bytes, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
    const ssize_t size = ::recvmsg(socket, &message, 0);
    int passed = -1;
    if (const cmsghdr* part = CMSG_FIRSTHDR(&message)) std::memcpy(&passed, CMSG_DATA(part), sizeof passed);
    return {QByteArray(text, qMax<ssize_t>(size, 0)), Descriptor(passed)};
}

TEST(CompositorConnection, OutlivesTheCompositor) {
    QLocalServer compositor;
    const QString path = Platform::Files::temporary() + "/wayland-test";
    ASSERT_TRUE(compositor.listen(path));
    qputenv("WAYLAND_DISPLAY", path.toUtf8());
    qputenv("QT_QPA_PLATFORM", "wayland");
    Platform::CompositorConnection connection;
    ASSERT_TRUE(compositor.waitForNewConnection(5000)); // which only asked whether it is there
    delete compositor.nextPendingConnection();
    EXPECT_TRUE(qgetenv("IBUS_ADDRESS_FILE").endsWith("-unix-" + path.toUtf8())) << "where Qt looks for it";
    const auto join = [&] { // as Qt does, and GTK after it
        QLocalSocket socket;
        socket.connectToServer(qEnvironmentVariable("WAYLAND_DISPLAY"));
        EXPECT_TRUE(compositor.waitForNewConnection(5000));
        return Descriptor(::fcntl(int(socket.socketDescriptor()), F_DUPFD_CLOEXEC, 0));
    };
    const Descriptor program = join();
    const std::unique_ptr<QLocalSocket> peer(compositor.nextPendingConnection());
    const Descriptor another = join();
    int gone = 0;
    connection.watch([&] { ++gone; });
    EXPECT_EQ(qgetenv("WAYLAND_DISPLAY"), path.toUtf8());
    EXPECT_FALSE(qEnvironmentVariableIsSet("IBUS_ADDRESS_FILE"));
    ::fcntl(program.get(), F_SETFL, 0);
    const int socket = int(peer->socketDescriptor());
    ::fcntl(socket, F_SETFL, 0); // it waits

    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const Descriptor read(ends[0]);
    Descriptor write(ends[1]);
    send(program.get(), "a picture", write.get());
    write.close();
    {
        const auto [text, passed] = receive(socket);
        EXPECT_EQ(text, "a picture");
        ASSERT_EQ(::write(passed.get(), "!", 1), 1);
    }
    char byte;
    EXPECT_EQ(::read(read.get(), &byte, 1), 1);
    EXPECT_EQ(::read(read.get(), &byte, 1), 0) << "nobody else holds it";
    send(socket, "an event", read.get());
    EXPECT_EQ(receive(program.get()).first, "an event");
    EXPECT_EQ(gone, 0);

    peer->abort();
    EXPECT_TRUE(eventually([&] { return gone == 1; }));
    for (int i = 0; i < 100; ++i) EXPECT_EQ(::send(program.get(), "still there?", 12, MSG_NOSIGNAL), 12);
    EXPECT_LT(::recv(program.get(), &byte, 1, MSG_DONTWAIT), 0) << "no end either";
}

} // namespace

#include "Platform/Desktop/CompositorConnection.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Tasks.h"
#include <mutex>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

namespace Platform {

struct CompositorConnection::Link {
    Descriptor compositor, program;
    std::mutex lock;
    bool isGone = false, hasProgramLeft = false;
    std::function<void()> gone;

    // On the thread that noticed, or in watch() when that came later.
    void tell() {
        const std::lock_guard guard(lock);
        if (isGone && !hasProgramLeft && gone) onMainThread(std::exchange(gone, nullptr));
    }
};

namespace {

constexpr size_t mostDescriptors = 253; // that the kernel passes at once

// One message with its descriptors; false once the sender has gone. A receiver that has gone loses it.
bool pass(int from, int to) {
    char data[16 * 1024];
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int) * mostDescriptors)];
    iovec bytes{data, sizeof data};
    msghdr message{.msg_iov = &bytes, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
    ssize_t size;
    do size = ::recvmsg(from, &message, MSG_CMSG_CLOEXEC);
    while (size < 0 && errno == EINTR);
    if (size <= 0) return false;

    std::vector<Descriptor> passed; // closed here once the receiver has its own
    for (cmsghdr* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
        if (part->cmsg_level != SOL_SOCKET || part->cmsg_type != SCM_RIGHTS) continue;
        const size_t count = (part->cmsg_len - CMSG_LEN(0)) / sizeof(int);
        for (size_t i = 0; i < count; ++i) {
            int descriptor;
            std::memcpy(&descriptor, CMSG_DATA(part) + i * sizeof(int), sizeof descriptor);
            passed.emplace_back(descriptor);
        }
    }
    if (passed.empty()) message.msg_control = nullptr, message.msg_controllen = 0;
    for (ssize_t sent = 0; sent < size;) {
        bytes = {data + sent, size_t(size - sent)};
        const ssize_t part = ::sendmsg(to, &message, MSG_NOSIGNAL);
        if (part < 0 && errno == EINTR) continue;
        if (part <= 0) break;
        sent += part;
        message.msg_control = nullptr; // they went with the first byte
        message.msg_controllen = 0;
    }
    return true;
}

Descriptor connectToCompositor() {
    bool isNumber;
    const int inherited = qEnvironmentVariableIntValue("WAYLAND_SOCKET", &isNumber);
    if (isNumber) return Descriptor(inherited);
    const QByteArray name = qgetenv("WAYLAND_DISPLAY");
    const QByteArray path = name.startsWith('/') ? name : qgetenv("XDG_RUNTIME_DIR") + '/' + name;
    sockaddr_un address{.sun_family = AF_UNIX};
    if (name.isEmpty() || size_t(path.size()) >= sizeof address.sun_path) return {};
    std::memcpy(address.sun_path, path.constData(), size_t(path.size()));
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const bool isConnected = ::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    return isConnected ? std::move(socket) : Descriptor();
}

} // namespace

CompositorConnection::CompositorConnection() {
    const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
    if (!platform.isEmpty() && !platform.startsWith("wayland")) return;
    Descriptor compositor = connectToCompositor();
    int ends[2];
    if (!compositor || ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
    m_link = std::make_shared<Link>();
    m_link->compositor = std::move(compositor);
    m_link->program = Descriptor(ends[0]);
    qputenv("WAYLAND_SOCKET", QByteArray::number(ends[1]));

    // A thread for each way: neither may keep the other waiting.
    std::thread([link = m_link] {
        while (pass(link->program.get(), link->compositor.get())) {
        }
        {
            const std::lock_guard guard(link->lock);
            link->hasProgramLeft = true;
        }
        ::shutdown(link->compositor.get(), SHUT_RDWR);
    }).detach();
    std::thread([link = m_link] {
        while (pass(link->compositor.get(), link->program.get())) {
        }
        {
            const std::lock_guard guard(link->lock);
            link->isGone = true;
        }
        link->tell();
    }).detach();
}

void CompositorConnection::watch(std::function<void()> gone) {
    if (!m_link) return;
    // Where Qt has chosen another platform, the connection is still there to be taken.
    if (const int unused = qEnvironmentVariableIntValue("WAYLAND_SOCKET"); unused > 0) Descriptor(unused).close();
    qunsetenv("WAYLAND_SOCKET");
    {
        const std::lock_guard guard(m_link->lock);
        m_link->gone = std::move(gone);
    }
    m_link->tell();
}

} // namespace Platform

#include "Platform/Desktop/CompositorConnection.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/RuntimeFolder.h"
#include "Platform/Foundation/Tasks.h"
#include <QDBusConnection>
#include <QFile>
#include <QStandardPaths>
#include <atomic>
#include <mutex>
#include <sys/socket.h>
#include <sys/un.h>

namespace Platform {

struct CompositorConnection::Link {
    QByteArray usualName; // of the compositor, in the environment
    QByteArray ours;      // in its place
    bool leadsToIBus = false;
    Descriptor takenOver; // a connection that this program was started with
    Descriptor listener;
    std::mutex lock;
    bool isGone = false;
    std::function<void()> gone;

    // On the thread that noticed, or in watch() when that came later.
    void tell() {
        const std::lock_guard guard(lock);
        if (isGone && gone) onMainThread(std::exchange(gone, nullptr));
    }
};

namespace {

constexpr size_t mostDescriptors = 253; // that the kernel passes at once

// Qt looks for IBus under the compositor's name. Without it nobody could type Vietnamese, Korean, Japanese or Chinese.
constexpr char placeOfIBus[] = "IBUS_ADDRESS_FILE";
QByteArray ibusBeside(const QByteArray& compositor) {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::ConfigLocation) + "/ibus/bus/";
    return QFile::encodeName(folder) + QDBusConnection::localMachineId() + "-unix-" + compositor;
}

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

sockaddr_un addressOf(const QByteArray& path) {
    sockaddr_un address{.sun_family = AF_UNIX};
    if (size_t(path.size()) < sizeof address.sun_path)
        std::memcpy(address.sun_path, path.constData(), size_t(path.size()));
    return address;
}

Descriptor connectToCompositor(const QByteArray& name) {
    if (name.isEmpty()) return {};
    const sockaddr_un address = addressOf(name.startsWith('/') ? name : qgetenv("XDG_RUNTIME_DIR") + '/' + name);
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const bool isConnected = ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    return isConnected ? std::move(socket) : Descriptor();
}

Descriptor listenAt(const QByteArray& path) {
    const sockaddr_un address = addressOf(path);
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const bool listens = ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                         ::listen(socket.get(), 8) == 0;
    return listens ? std::move(socket) : Descriptor();
}

// A thread for each way: neither may keep the other waiting. The program's end stays open for as long as it wants it.
void relay(Descriptor program, Descriptor compositor, std::function<void()> compositorHasGone) {
    struct Ends {
        Descriptor program, compositor;
        std::atomic_bool hasProgramLeft = false;
    };
    const auto ends = std::make_shared<Ends>(std::move(program), std::move(compositor));
    inThreadOfItsOwn([ends] {
        while (pass(ends->program.get(), ends->compositor.get())) {
        }
        ends->hasProgramLeft = true;
        ::shutdown(ends->compositor.get(), SHUT_RDWR);
    });
    inThreadOfItsOwn([ends, compositorHasGone] {
        while (pass(ends->compositor.get(), ends->program.get())) {
        }
        if (!ends->hasProgramLeft) compositorHasGone();
    });
}

} // namespace

bool CompositorConnection::isPossible() {
    return !qEnvironmentVariableIsEmpty("WAYLAND_SOCKET") || connectToCompositor(qgetenv("WAYLAND_DISPLAY"));
}

CompositorConnection::CompositorConnection() {
    const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
    if (!platform.isEmpty() && !platform.startsWith("wayland")) return;
    const auto link = std::make_shared<Link>();
    link->usualName = qgetenv("WAYLAND_DISPLAY");
    bool isNumber;
    const int inherited = qEnvironmentVariableIntValue("WAYLAND_SOCKET", &isNumber);
    if (isNumber) link->takenOver = Descriptor(inherited);
    if (!isNumber && !connectToCompositor(link->usualName)) return;
    const QByteArray ours = QFile::encodeName(runtimeFolder()) + "/compositor-" + QByteArray::number(::getpid());
    ::unlink(ours.constData()); // of an earlier process with this number
    link->listener = listenAt(ours);
    if (!link->listener) return;
    qunsetenv("WAYLAND_SOCKET");
    qputenv("WAYLAND_DISPLAY", link->ours = ours);
    link->leadsToIBus = !link->usualName.isEmpty() && !qEnvironmentVariableIsSet(placeOfIBus);
    if (link->leadsToIBus) qputenv(placeOfIBus, ibusBeside(link->usualName));
    m_link = link;

    inThreadOfItsOwn([link] {
        for (;;) {
            Descriptor program(::accept4(link->listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!program) return; // it was shut down
            Descriptor compositor = link->takenOver ? std::move(link->takenOver) : connectToCompositor(link->usualName);
            if (!compositor) continue;
            relay(std::move(program), std::move(compositor), [link] {
                {
                    const std::lock_guard guard(link->lock);
                    link->isGone = true;
                }
                link->tell();
            });
        }
    });
}

CompositorConnection::~CompositorConnection() {
    if (m_link) ::unlink(m_link->ours.constData());
}

void CompositorConnection::watch(std::function<void()> gone) {
    if (!m_link) return;
    // Other programs, and whoever asks from now on, find the real one.
    m_link->usualName.isEmpty() ? qunsetenv("WAYLAND_DISPLAY") : qputenv("WAYLAND_DISPLAY", m_link->usualName);
    if (m_link->leadsToIBus) qunsetenv(placeOfIBus);
    ::unlink(m_link->ours.constData());
    ::shutdown(m_link->listener.get(), SHUT_RDWR);
    {
        const std::lock_guard guard(m_link->lock);
        m_link->gone = std::move(gone);
    }
    m_link->tell();
}

} // namespace Platform

#include "Platform/Network/TcpListener.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/GuestOrigin.h"
#include "Platform/Network/TcpRelayLoop.h"
#include "Platform/Network/TcpRelaySocket.h"

namespace Platform {

using namespace std::chrono_literals;

struct TcpListener::Socket : TcpRelayLoop::Watcher, std::enable_shared_from_this<Socket> {
    TcpRelayLoop& loop = TcpRelayLoop::next();
    Descriptor descriptor;
    Welcome welcome;
    bool admitsGuests = false;

    void ready(quint32) override {
        while (descriptor) {
            // A client's socket is tuned like the one that accepted it.
            sockaddr_storage peer{};
            socklen_t size = sizeof peer;
            auto* const address = reinterpret_cast<sockaddr*>(&peer);
            Descriptor client(::accept4(descriptor.get(), address, &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
            if (client) {
                if (admitsGuests || !GuestOrigin::includes(address)) welcome(std::move(client), QHostAddress(address));
            } else if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
                loop.at(TcpRelayLoop::Clock::now() + 100ms, [weak = weak_from_this()] {
                    if (const auto self = weak.lock()) self->ready(0);
                });
                return;
            } else if (errno != EINTR && errno != ECONNABORTED) {
                return;
            }
        }
    }
};

// Nothing, and errno, where the port can't be had.
static Descriptor listenOn(const QHostAddress& address, quint16 port) {
    const SocketAddress bound(address, port);
    Descriptor socket = relaySocket(bound);
    const int on = 1, off = 0;
    ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bound.family() == AF_INET6) ::setsockopt(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    if (::bind(socket.get(), bound.get(), bound.size()) == 0 && ::listen(socket.get(), SOMAXCONN) == 0) return socket;
    return {};
}

static Descriptor listenOn(quint16 port, Accept accept) {
    if (accept == Accept::thisHost) return listenOn(QHostAddress::LocalHost, port);
    Descriptor both = listenOn(QHostAddress::AnyIPv6, port);
    return both || errno == EADDRINUSE || errno == EACCES ? std::move(both) : listenOn(QHostAddress::AnyIPv4, port);
}

TcpListener::TcpListener(quint16 port, Accept accept, Welcome welcome) : m_socket(std::make_shared<Socket>()) {
    m_socket->descriptor = listenOn(port, accept);
    if (!m_socket->descriptor) throw Error(systemError(errno));
    sockaddr_storage bound{};
    socklen_t size = sizeof bound;
    ::getsockname(m_socket->descriptor.get(), reinterpret_cast<sockaddr*>(&bound), &size);
    m_port = ntohs(reinterpret_cast<const sockaddr_in&>(bound).sin_port); // stands at the same place in both families
    m_socket->welcome = std::move(welcome);
    m_socket->admitsGuests = accept == Accept::everyoneAndGuests;
    if (!m_socket->loop.watch(m_socket->descriptor.get(), *m_socket)) throw Error(systemError(errno));
}

TcpListener::~TcpListener() {
    ::shutdown(m_socket->descriptor.get(), SHUT_RDWR); // the loop closes it
    m_socket->loop.post([socket = m_socket] {
        socket->loop.unwatch(socket->descriptor.get());
        socket->descriptor.close();
        onMainThread([socket] { socket->welcome = {}; });
    });
}

} // namespace Platform

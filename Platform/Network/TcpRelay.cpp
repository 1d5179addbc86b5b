#include "Platform/Network/TcpRelay.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/TcpRelayConnection.h"
#include "Platform/Network/TcpRelaySocket.h"

namespace Platform {

using namespace std::chrono_literals;

namespace {

QCoro::Task<> connectToTarget(std::shared_ptr<TcpRelayConnection> connection, std::shared_ptr<TcpRelay::Reach> reach) {
    std::optional<TcpRelay::Target> target;
    try {
        target = co_await (*reach)();
    } catch (const std::exception&) {
        // Cutting the client is the answer.
    }
    connection->loop.post([connection, target] { target ? connection->connect(*target) : connection->cut(); });
}

struct Listener : TcpRelayLoop::Watcher, std::enable_shared_from_this<Listener> {
    std::shared_ptr<TcpRelayState> state;
    std::shared_ptr<TcpRelay::Reach> reach;
    TcpRelayLoop& loop = TcpRelayLoop::next();
    Descriptor socket;

    void ready(quint32) override {
        while (socket) {
            Descriptor client(::accept4(socket.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
            if (client) {
                tuneRelaySocket(client.get());
                welcome(std::make_shared<TcpRelayConnection>(state, std::move(client)));
            } else if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
                loop.at(TcpRelayLoop::Clock::now() + 100ms, [weak = weak_from_this()] {
                    if (const auto self = weak.lock()) self->ready(0);
                });
                return;
            } else if (errno != EINTR && errno != ECONNABORTED)
                return;
        }
    }

    void welcome(const std::shared_ptr<TcpRelayConnection>& connection) {
        {
            const std::lock_guard lock(state->lock);
            if (state->stopped) return;
            state->connections.insert(connection);
        }
        onMainThread([connection, reach = reach] { spawn(connectToTarget(connection, reach)); });
    }
};

// Nothing, and errno, where the port can't be had.
Descriptor listenOn(const QHostAddress& address, quint16 port) {
    const SocketAddress bound(address, port);
    Descriptor socket = relaySocket(bound.family());
    const int on = 1, off = 0;
    ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bound.family() == AF_INET6) ::setsockopt(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    if (::bind(socket.get(), bound.get(), bound.size()) == 0 && ::listen(socket.get(), SOMAXCONN) == 0) return socket;
    return {};
}

Descriptor listenOn(quint16 port, TcpRelay::Accept accept) {
    if (accept == TcpRelay::Accept::thisHost) return listenOn(QHostAddress::LocalHost, port);
    Descriptor both = listenOn(QHostAddress::AnyIPv6, port);
    return both || errno == EADDRINUSE || errno == EACCES ? std::move(both) : listenOn(QHostAddress::AnyIPv4, port);
}

} // namespace

TcpRelay::TcpRelay(quint16 port, Accept accept, Reach reach, Link link) : m_state(std::make_shared<TcpRelayState>()) {
    const auto listener = std::make_shared<Listener>();
    listener->socket = listenOn(port, accept);
    if (!listener->socket) throw Error(qt_error_string(errno));
    sockaddr_storage bound{};
    socklen_t size = sizeof bound;
    ::getsockname(listener->socket.get(), reinterpret_cast<sockaddr*>(&bound), &size);
    m_port = ntohs(reinterpret_cast<const sockaddr_in&>(bound).sin_port); // stands at the same place in both families
    listener->state = m_state;
    listener->reach = std::make_shared<Reach>(std::move(reach));
    m_state->link = link;
    m_state->listener = listener;
    if (!listener->loop.watch(listener->socket.get(), *listener)) throw Error(qt_error_string(errno));
}

TcpRelay::~TcpRelay() {
    const auto listener = std::static_pointer_cast<Listener>(std::exchange(m_state->listener, {}));
    ::shutdown(listener->socket.get(), SHUT_RDWR); // refuses clients from now on; the loop closes it
    listener->loop.post([listener] {
        listener->socket.close();
        onMainThread([listener] {}); // where what `reach` holds may be released
    });

    const std::lock_guard lock(m_state->lock);
    m_state->stopped = true;
    for (const auto& connection : m_state->connections) connection->loop.post([connection] { connection->cut(); });
}

void TcpRelay::setLink(Link link) { m_state->link = link; }

qint64 TcpRelay::activeConnections() const {
    const std::lock_guard lock(m_state->lock);
    return qint64(m_state->connections.size());
}

qint64 TcpRelay::bytesRelayed() const { return m_state->bytes; }

} // namespace Platform

/*
 * Takes in clients for a relay and gives each a connection with a target. Without a router, the
 * connection is made at once and the main thread is asked for the target; with one, a TcpPeer
 * first reads the request's head on a loop, and the route decides. Either way a client needs a
 * place in the common quota and then in the relay's state, which owns the connection from there
 * on. Work on a connection is posted to its loop.
 */
#include "Platform/Network/TcpRelay.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/ConnectionQuota.h"
#include "Platform/Network/TcpPeer.h"
#include "Platform/Network/TcpRelayConnection.h"
#include <sys/resource.h>

namespace Platform {

namespace {

// At two descriptors a connection, all relays together may have half of the program's.
std::shared_ptr<void> admitToRelays(const QHostAddress& client) {
    // One quota for all relays, made when the first client comes.
    static const auto* quota = [] {
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        // A soft limit of 1024 gives 256 and 128. The cap at 65536 also keeps an unlimited value
        // within an int.
        const int inAll = int(std::min<rlim_t>(limit.rlim_cur, 65536) / 4);
        return new auto(std::make_shared<ConnectionQuota>(
            ConnectionQuota::Limits{inAll, inAll / 2})); // the loops outlast static objects
    }();
    return (*quota)->admit(client);
}

// Both pointers are taken by value, so that the coroutine owns them while it is suspended.
QCoro::Task<> connectToTarget(std::shared_ptr<TcpRelayConnection> connection, std::shared_ptr<TcpRelay::Reach> reach) {
    std::optional<TcpRelay::Target> target;
    try {
        target = co_await (*reach)();
    } catch (const std::exception&) {
        // Refusing the client is the answer.
    }
    // The answer comes on another thread than the connection's, so it is posted. If reach() threw,
    // the target is still empty and the client is refused.
    connection->loop.post([connection, target] { target ? connection->connect(*target) : connection->refuse(); });
}

void askForTarget(const std::shared_ptr<TcpRelayConnection>& connection, std::shared_ptr<TcpRelay::Reach> reach) {
    onMainThread([connection, reach = std::move(reach)] { spawn(connectToTarget(connection, reach)); });
}

TcpListener::Welcome relayingTo(std::shared_ptr<TcpRelayState> state, TcpRelay::Reach reach) {
    return [state, reach = std::make_shared<TcpRelay::Reach>(std::move(reach))](Descriptor client,
                                                                                const QHostAddress& address) {
        auto admission = admitToRelays(address);
        if (!admission) return;
        const auto connection =
            std::make_shared<TcpRelayConnection>(state, TcpRelayLoop::next(), std::move(client), std::move(admission));
        // After the relay has stopped, nobody else holds the connection, and it closes here.
        if (state->admit(connection)) askForTarget(connection, reach);
    };
}

void followRoute(const std::shared_ptr<TcpRelayState>& state, TcpPeer& client, TcpRelay::Route route) {
    // Possible within the callback of readHead(), because that transfer has already given up
    // m_self.
    if (std::holds_alternative<std::monostate>(route.way)) return client.finish(route.reply);
    // The peer's transfer has unwatched the socket, so the connection can watch it under its own
    // name. It stays on the same loop, whose thread we are on.
    const auto connection =
        std::make_shared<TcpRelayConnection>(state, client.loop, std::move(client.socket), std::move(client.admission));
    // Must come before connect(): the target gets the head, and whatever was read behind it, ahead
    // of anything newer.
    connection->beginWith(client.received, route.reply);
    if (!state->admit(connection)) return;
    if (const auto* target = std::get_if<TcpRelay::Target>(&route.way)) return connection->connect(*target);
    askForTarget(connection, std::make_shared<TcpRelay::Reach>(std::get<TcpRelay::Reach>(std::move(route.way))));
}

TcpListener::Welcome routingBy(std::shared_ptr<TcpRelayState> state, TcpRelay::Router router) {
    return [state, router = std::make_shared<TcpRelay::Router>(std::move(router))](Descriptor socket,
                                                                                   const QHostAddress& address) {
        auto admission = admitToRelays(address);
        if (!admission) return;
        const auto client = std::make_shared<TcpPeer>(TcpRelayLoop::next(), std::move(socket), TcpRelayState::patience,
                                                      std::move(admission));
        client->loop.post([state, router, client] {
            // A reference will do, since the peer holds itself while it reads, and the loop holds
            // it through this callback.
            client->readHead(TcpRelay::headLimit, [state, router, &client = *client](TcpPeer::Head head) {
                const qsizetype size = head == TcpPeer::Head::whole ? client.headSize() : client.received.size();
                followRoute(state, client, (*router)(QByteArrayView(client.received).first(size)));
            });
        });
    };
}

} // namespace

// The listener is declared last, as its welcome needs m_state to be there already.
TcpRelay::TcpRelay(quint16 port, Accept accept, Reach reach, Link link)
    : m_state(std::make_shared<TcpRelayState>(link))
    , m_cutsAtEnd(true)
    , m_listener(port, accept, relayingTo(m_state, std::move(reach))) {}

TcpRelay::TcpRelay(quint16 port, Accept accept, Router router)
    : m_state(std::make_shared<TcpRelayState>(Link()))
    , m_cutsAtEnd(false)
    , m_listener(port, accept, routingBy(m_state, std::move(router))) {}

TcpRelay::~TcpRelay() {
    const std::lock_guard lock(m_state->lock);
    // Set under the lock that admit() takes, so a connection is either in the set by now or turned
    // away.
    m_state->stopped = true;
    if (!m_cutsAtEnd) return;
    // Posted, not called: cut() belongs on the loop's thread, and it ends in finish(), which takes
    // this same lock and changes the set.
    for (const auto& connection : m_state->connections) connection->loop.post([connection] { connection->cut(); });
}

void TcpRelay::setLink(Link link) { m_state->link = link; }

qint64 TcpRelay::activeConnections() const {
    const std::lock_guard lock(m_state->lock);
    return qint64(m_state->connections.size());
}

qint64 TcpRelay::bytesRelayed() const { return m_state->bytes; }

} // namespace Platform

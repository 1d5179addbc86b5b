/*
 * Takes each admitted connection from the listener through reading its head to one handler call
 * and one reply. The head is read on a relay loop, then the peer is handed to the main thread,
 * where the handler runs as a coroutine. What is thrown on the way becomes a refusal, which the
 * options may turn into a reply. The shared owner carries the handler and the flag that stops new
 * calls once the server is gone.
 */
#include "Platform/Network/HttpServer.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/HttpServerConnection.h"

namespace Platform::Http {

Reply Reply::text(int status, const QString& text) {
    return {.status = status, .contentType = "text/plain; charset=utf-8", .body = text.toUtf8()};
}

// Only the main thread holds it; the others know it weakly.
struct Server::Owner {
    const Handler handler;
    const Options options;
    bool isServing = true;

    // Static, with its arguments by value: the coroutine's own share keeps handler and options
    // alive when the server goes while it waits.
    static QCoro::Task<> serve(std::shared_ptr<Owner> owner, std::shared_ptr<TcpPeer> peer, TcpPeer::Head head) {
        const auto connection = std::make_shared<ServerConnection>(std::move(peer));
        std::optional<Refusal> refusal;
        try {
            if (head == TcpPeer::Head::cutOff) throw Refusal(Refusal::Kind::headCutOff);
            if (head == TcpPeer::Head::tooLarge) throw Refusal(Refusal::Kind::headTooLarge);
            const Reply reply = co_await owner->handler(ServerRequest(connection->head(), connection));
            co_await connection->reply(reply);
        } catch (const Refusal& thrown) {
            // Only noted here, as a catch block can't co_await the reply.
            refusal = thrown;
        } catch (const std::exception& failure) {
            refusal = Refusal(failure);
        }
        if (!refusal || !owner->isServing) co_return;
        if (const auto reply = owner->options.refusal(*refusal)) co_await connection->reply(*reply);
    }

    static TcpListener::Welcome welcoming(const std::shared_ptr<Owner>& owner) {
        return [weak = std::weak_ptr(owner), limit = owner->options.headLimit, patience = owner->options.patience,
                quota = std::make_shared<ConnectionQuota>(owner->options.connections)](Descriptor socket,
                                                                                       const QHostAddress& address) {
            auto admission = quota->admit(address);
            if (!admission) return;
            const auto peer =
                std::make_shared<TcpPeer>(TcpRelayLoop::next(), std::move(socket), patience, std::move(admission));
            const auto handOver = [weak, peer](TcpPeer::Head head) {
                onMainThread([weak, peer, head] {
                    // Locked on the main thread only, so the last share, and the handler with it,
                    // is never let go on a relay thread.
                    if (const auto owner = weak.lock(); owner && owner->isServing) spawn(serve(owner, peer, head));
                });
            };
            peer->loop.post([peer, limit, handOver] { peer->readHead(limit, handOver); });
        };
    }
};

Server::Server(Handler handler, Options options)
    : m_owner(std::make_shared<Owner>(Owner{std::move(handler), options}))
    , m_listener(options.port, options.accept, Owner::welcoming(m_owner)) {}

// A handler still at work keeps the owner alive, so an expired weak pointer alone wouldn't stop
// further calls.
Server::~Server() { m_owner->isServing = false; }

} // namespace Platform::Http

#pragma once
#include "Platform/Network/ConnectionQuota.h"
#include "Platform/Network/HttpServerRequest.h"
#include "Platform/Network/TcpListener.h"
#include <chrono>

namespace Platform::Http {

// Written as: the status line, Content-Type and Content-Length (neither where there is no type and no body), `headers`,
// "Connection: close".
struct Reply {
    int status = 200;
    QByteArray contentType = {};
    QByteArray body = {};
    QList<std::pair<QByteArray, QByteArray>> headers = {};
    QString file = {}; // sent in place of `body`, a piece at a time; one that can't be opened is Refusal::Kind::noFile

    static Reply text(int status, const QString& text); // plain, in UTF-8
};

// Serves one request a connection. The bytes move on other threads; the server and its handler belong to the main one.
// The libraries in Debian refuse requests that real clients send, or keep a whole upload in memory.
//
//   QCoro::Task<Reply> Bridge::answer(ServerRequest request) {
//       if (!isKnown(request.headers.value("authorization"))) co_return Reply{.status = 401}; // no body was stored
//       co_await request.saveBody(path, 100 << 20);
//       co_return Reply::text(200, "Saved");
//   }
class Server {
public:
    // Called once a request's head is whole. It may take its time, and holds up no other request meanwhile.
    using Handler = std::function<QCoro::Task<Reply>(ServerRequest)>;

    struct Options {
        quint16 port = 0; // 0 takes a free one
        Accept accept = Accept::thisHost;
        // What to tell a peer whose head can't be served, or whose handler threw. Nothing closes without a word.
        std::function<std::optional<Reply>(const Refusal&)> refusal = [](const Refusal& refusal) {
            return Reply::text(refusal.status(), refusal.text());
        };
        qsizetype headLimit = 32 << 10;
        // For the whole of a head, and for each silence within a body or a reply.
        std::chrono::milliseconds patience = std::chrono::seconds(30);
        ConnectionQuota::Limits connections = {}; // what comes beyond them is closed without a word
    };

    Server(Handler handler, Options options); // throws Platform::Error when the port can't be had
    // The port is closed, and neither the handler nor `refusal` is called again. A handler that is at work can still
    // read its body, and its reply is delivered.
    ~Server();

    quint16 port() const { return m_listener.port(); }

private:
    struct Owner;
    const std::shared_ptr<Owner> m_owner;
    TcpListener m_listener;
};

} // namespace Platform::Http

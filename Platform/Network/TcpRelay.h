#pragma once
#include "Platform/Foundation/Error.h"
#include "Platform/Network/TcpListener.h"
#include <QCoroTask>
#include <QHostAddress>
#include <functional>
#include <memory>
#include <variant>

namespace Platform {

struct TcpRelayState;

// Listens on a TCP port of this host and relays every connection to a place that is asked for when the connection
// comes. The bytes move on threads of their own; the relay itself belongs to the main thread. Debian's proxies are
// programs of their own, which would have to be told beforehand where a connection goes.
class TcpRelay {
public:
    struct Target {
        QHostAddress address;
        quint16 port = 0;
    };
    // Asked on the main thread, once a connection. What it throws turns the client away.
    using Reach = std::function<QCoro::Task<Target>()>;

    // A slower link to imitate, the same in both directions. Without a rate nothing is held back.
    struct Link {
        quint32 bytesPerSecond = 0;
        quint32 oneWayLatencyMs = 0;
    };

    // Where a connection goes, by the head of its first request: to a target that is known, to one that has to be asked
    // for, or nowhere. The client gets `reply` where there is none, and where it refuses or ends without a byte.
    struct Route {
        std::variant<std::monostate, Target, Reach> way = {};
        QByteArray reply;
    };
    // Asked on the relay's threads. A head that is too long or was cut off comes as far as it was read.
    using Router = std::function<Route(QByteArrayView head)>;
    static constexpr qsizetype headLimit = 16 << 10;

    // Throws Error when the port can't be had; port 0 takes a free one.
    TcpRelay(quint16 port, Accept accept, Reach reach, Link link);
    TcpRelay(quint16 port, Accept accept, Router router);
    ~TcpRelay(); // the port is closed and every connection is cut, but those that a router has sent on their way
    TcpRelay(const TcpRelay&) = delete;
    TcpRelay& operator=(const TcpRelay&) = delete;

    quint16 port() const { return m_listener.port(); }
    void setLink(Link link); // also for what is open
    qint64 activeConnections() const;
    qint64 bytesRelayed() const; // in both directions, since the start

private:
    const std::shared_ptr<TcpRelayState> m_state;
    const bool m_cutsAtEnd;
    TcpListener m_listener;
};

} // namespace Platform

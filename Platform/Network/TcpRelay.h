#pragma once
#include "Platform/Foundation/Error.h"
#include <QCoroTask>
#include <QHostAddress>
#include <functional>
#include <memory>

namespace Platform {

struct TcpRelayState;

// Listens on a TCP port of this host and relays every connection to a place that is asked for when the connection
// comes. The bytes move on threads of their own; the relay itself belongs to the main thread.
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

    enum class Accept { thisHost, everyone };

    // Throws Error when the port can't be had; port 0 takes a free one.
    TcpRelay(quint16 port, Accept accept, Reach reach, Link link);
    ~TcpRelay(); // the port is closed and every connection is cut
    TcpRelay(const TcpRelay&) = delete;
    TcpRelay& operator=(const TcpRelay&) = delete;

    quint16 port() const { return m_port; }
    void setLink(Link link); // also for what is open
    qint64 activeConnections() const;
    qint64 bytesRelayed() const; // in both directions, since the start

private:
    std::shared_ptr<TcpRelayState> m_state;
    quint16 m_port = 0;
};

} // namespace Platform

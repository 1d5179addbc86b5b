#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QHostAddress>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace Platform {

class SocketAddress {
public:
    SocketAddress(const QHostAddress& address, quint16 port) : m_isLoopback(address.isLoopback()) {
        if (address.protocol() == QAbstractSocket::IPv4Protocol) {
            auto& v4 = reinterpret_cast<sockaddr_in&>(m_storage);
            v4.sin_family = AF_INET;
            v4.sin_port = htons(port);
            v4.sin_addr.s_addr = htonl(address.toIPv4Address());
        } else {
            auto& v6 = reinterpret_cast<sockaddr_in6&>(m_storage);
            v6.sin6_family = AF_INET6;
            v6.sin6_port = htons(port);
            const Q_IPV6ADDR bytes = address.toIPv6Address();
            memcpy(&v6.sin6_addr, &bytes, sizeof bytes);
            v6.sin6_scope_id = if_nametoindex(address.scopeId().toLatin1().constData());
        }
    }
    int family() const { return m_storage.ss_family; }
    bool isLoopback() const { return m_isLoopback; }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&m_storage); }
    socklen_t size() const { return family() == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6); }

private:
    sockaddr_storage m_storage{};
    bool m_isLoopback;
};

// For connections with this address, or from it. Small pieces leave at once, and an urgent byte, as telnet sends after
// Ctrl+C, keeps its place in the stream.
inline Descriptor relaySocket(const SocketAddress& address) {
    Descriptor socket(::socket(address.family(), SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const int on = 1, idleSeconds = 30;
    ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    ::setsockopt(socket.get(), SOL_SOCKET, SO_OOBINLINE, &on, sizeof on);
    if (address.isLoopback()) {
        // Within this host, an algorithm that sends at a measured pace is half as fast.
        ::setsockopt(socket.get(), IPPROTO_TCP, TCP_CONGESTION, "reno", 4);
    } else { // elsewhere a peer can be gone without a word
        ::setsockopt(socket.get(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
        ::setsockopt(socket.get(), IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds);
    }
    return socket;
}

} // namespace Platform

/*
 * Helpers that play both ends of a TCP connection over loopback: a listener, a connector, and
 * loops that send or receive whole buffers. Descriptors own the sockets, and failures come back as
 * a closed descriptor, false, a short array or an errno value.
 */
#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Tests/Support/Eventually.h"
#include <QFuture>
#include <netinet/in.h>
#include <random>
#include <sys/socket.h>

// Blocking sockets for threads of their own, while the main thread runs its event loop.
namespace Sockets {

using Platform::Descriptor;

inline sockaddr_in local(quint16 port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {.s_addr = htonl(INADDR_LOOPBACK)}};
}

inline Descriptor connectTo(quint16 port, in_addr_t from = INADDR_ANY) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in origin{.sin_family = AF_INET, .sin_addr = {.s_addr = htonl(from)}};
    ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&origin), sizeof origin);
    const sockaddr_in address = local(port);
    // Callers see a failed connect as a descriptor that tests false.
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) socket.close();
    return socket;
}

// A free port of this host.
class Listener {
public:
    Listener() : m_socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        // Port 0 lets the kernel choose; getsockname reads its choice back.
        sockaddr_in address = local(0);
        socklen_t size = sizeof address;
        ::bind(m_socket.get(), reinterpret_cast<sockaddr*>(&address), size);
        ::listen(m_socket.get(), SOMAXCONN);
        ::getsockname(m_socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
    }
    Descriptor accept() const { return Descriptor(::accept(m_socket.get(), nullptr, nullptr)); }
    quint16 port = 0;

private:
    Descriptor m_socket;
};

inline bool sendAll(const Descriptor& socket, const QByteArray& bytes) {
    for (qsizetype sent = 0; sent < bytes.size();) {
        // May take only a part. MSG_NOSIGNAL turns a broken connection into an error, where
        // SIGPIPE would end the process.
        const ssize_t count = ::send(socket.get(), bytes.data() + sent, size_t(bytes.size() - sent), MSG_NOSIGNAL);
        if (count <= 0) return false;
        sent += count;
    }
    return true;
}

inline QByteArray receive(const Descriptor& socket, qsizetype count) {
    QByteArray bytes(count, Qt::Uninitialized);
    // MSG_WAITALL waits for the full count, so a short array means that the stream ended or
    // failed; the -1 of an error becomes 0.
    return bytes.left(std::max<ssize_t>(::recv(socket.get(), bytes.data(), size_t(count), MSG_WAITALL), 0));
}

struct Received {
    QByteArray bytes;
    int error = 0; // 0: it ended well
};

inline Received receiveAll(const Descriptor& socket) {
    Received all;
    char buffer[100'000];
    for (;;) {
        const ssize_t count = ::recv(socket.get(), buffer, sizeof buffer, 0);
        if (count == 0) return all;
        if (count < 0) {
            all.error = errno;
            return all;
        }
        all.bytes.append(buffer, count);
    }
}

template<class T> T result(QFuture<T> future) {
    // A thread blocked in a system call can't be cancelled, so the process ends instead.
    if (!eventually([&] { return future.isFinished(); })) qFatal("A peer's thread doesn't end.");
    return future.result();
}

inline QByteArray noise(qsizetype size) {
    QByteArray bytes(size, Qt::Uninitialized);
    // The fixed seed gives the same bytes on each call, and a shorter size gives the beginning of
    // a longer one.
    std::mt19937 random(1);
    for (char& byte : bytes) byte = char(random());
    return bytes;
}

} // namespace Sockets

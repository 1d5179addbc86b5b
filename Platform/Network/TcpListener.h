#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QHostAddress>
#include <functional>
#include <memory>

namespace Platform {

// Guests of this host reach its ports as if they were programs here, but only `everyoneAndGuests` lets them in.
enum class Accept { thisHost, everyone, everyoneAndGuests };

// An open TCP port of this host. Belongs to the main thread.
class TcpListener {
public:
    // Called on a thread of the relay, perhaps once more after the listener has gone; released on the main thread.
    using Welcome = std::function<void(Descriptor client, const QHostAddress& peer)>;

    // Throws Error when the port can't be had; port 0 takes a free one.
    TcpListener(quint16 port, Accept accept, Welcome welcome);
    ~TcpListener(); // clients are refused from now on, and the port can be had again
    TcpListener(const TcpListener&) = delete;
    TcpListener& operator=(const TcpListener&) = delete;

    quint16 port() const { return m_port; }

private:
    struct Socket;
    std::shared_ptr<Socket> m_socket;
    quint16 m_port = 0;
};

} // namespace Platform

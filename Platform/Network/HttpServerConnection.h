#pragma once
#include "Platform/Network/HttpServer.h"
#include "Platform/Network/PeerIdentity.h"
#include "Platform/Network/TcpPeer.h"

namespace Platform::Http {

// The main thread's hold on a peer whose head has been read. Letting go of it closes the connection.
class ServerConnection : public std::enable_shared_from_this<ServerConnection> {
public:
    explicit ServerConnection(std::shared_ptr<TcpPeer> peer);

    const QByteArray& head() const { return m_head; }
    QHostAddress trustedPeer() const { return m_peer ? Platform::trustedPeer(m_peer->socket.get()) : QHostAddress(); }

    void sayContinue();
    // These throw Refusal, and NoRoom before they take a byte that wouldn't fit.
    QCoro::Task<QByteArray> readBody(qint64 length);
    QCoro::Task<> saveBody(QString path, qint64 length, qint64 reserve);
    QCoro::Task<> reply(Reply reply);

private:
    QCoro::Task<> run(TcpPeer::Transfer transfer);

    std::shared_ptr<TcpPeer> m_peer; // none while a transfer has it, and after the reply
    const QByteArray m_head;
};

} // namespace Platform::Http

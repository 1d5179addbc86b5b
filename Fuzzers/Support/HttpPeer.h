#pragma once
#include "Fuzzers/Support/Fuzzer.h"
#include "Platform/Foundation/Tasks.h"
#include "Tests/Platform/Network/Sockets.h"

namespace Fuzzer {

// Its "#" stands for the length of the body, whatever that becomes.
inline QByteArray request(const QByteArray& line, const QByteArray& header = {}, const QByteArray& body = {}) {
    return line + " HTTP/1.1\r\n" + (header.isEmpty() ? header : header + "\r\n") + "Content-Length: #\r\n\r\n" + body;
}

// Sends the bytes to a server of this program, and returns its whole reply.
inline QByteArray replyTo(QByteArray bytes, quint16 port) {
    const qsizetype bodySize = bytes.size() - bytes.indexOf("\r\n\r\n") - 4;
    bytes.replace("Length: #", "Length: " + QByteArray::number(bodySize));
    QFutureWatcher<QByteArray> peer;
    QEventLoop loop;
    QObject::connect(&peer, &QFutureWatcherBase::finished, &loop, &QEventLoop::quit);
    peer.setFuture(QtConcurrent::run([&] {
        const auto socket = Sockets::connectTo(port);
        Sockets::sendAll(socket, bytes);
        ::shutdown(socket.get(), SHUT_WR);
        return Sockets::receiveAll(socket).bytes;
    }));
    loop.exec();
    const QByteArray reply = peer.result();
    demand(reply.isEmpty() || (reply.startsWith("HTTP/1.1 ") && reply.contains("\r\n\r\n")), "a reply is HTTP");
    return reply;
}

inline void requireSuccess(const QByteArray& reply) {
    if (!reply.contains("HTTP/1.1 20")) throw Platform::Error(QString::fromUtf8(reply));
}

} // namespace Fuzzer

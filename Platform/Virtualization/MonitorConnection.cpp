/*
 * Carries JSON commands and their answers over one Unix socket, several at a time. send() files a
 * promise under a new id, queues the message and tries to write it at once; read() cuts incoming
 * bytes into lines, and handle() settles the promise with the matching id. Time limits and close()
 * settle promises through fail(), and whoever takes one out of m_waiting first decides its
 * outcome. Callbacks run inside read(), so it checks afterwards whether the connection still
 * exists.
 */
#include "Platform/Virtualization/MonitorConnection.h"
#include "Platform/Foundation/LenientJson.h"
#include <QCoroTimer>
#include <QDeadlineTimer>
#include <QJsonDocument>
#include <QTimer>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace Platform {

using namespace std::chrono_literals;

static MonitorError closedError() {
    return {QStringLiteral("closed"), translated("The virtual machine's process has ended.")};
}

MonitorConnection::MonitorConnection(int socket) : m_socket(socket) {
    fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
    fcntl(socket, F_SETFD, FD_CLOEXEC);
    m_readable = std::make_unique<QSocketNotifier>(socket, QSocketNotifier::Read);
    m_writable = std::make_unique<QSocketNotifier>(socket, QSocketNotifier::Write);
    // A socket with room is writable nearly all the time and would keep the event loop busy, so
    // write() turns this on only while the socket is full.
    m_writable->setEnabled(false);
    QObject::connect(m_readable.get(), &QSocketNotifier::activated, m_readable.get(), [this] { read(); });
    QObject::connect(m_writable.get(), &QSocketNotifier::activated, m_writable.get(), [this] { write(); });
    // Queued before the constructor returns, so it precedes whatever a caller sends. QEMU refuses
    // other commands until it has seen this one.
    execute(QStringLiteral("qmp_capabilities"));
}

MonitorConnection::~MonitorConnection() {
    onClose = nullptr;
    close();
}

static int connectTo(const QString& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const QByteArray name = path.toLocal8Bit();
    // Equality is refused too, since a zero byte must remain to end the name: with 108 bytes of
    // sun_path, as on Linux, the longest path has 107.
    if (size_t(name.size()) >= sizeof address.sun_path)
        throw MonitorError(QStringLiteral("closed"), translated("%1: the path is too long for a socket.").arg(path));
    memcpy(address.sun_path, name.constData(), size_t(name.size()));
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket >= 0 && ::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return socket;
    if (socket >= 0) ::close(socket);
    return -1;
}

QCoro::Task<std::unique_ptr<MonitorConnection>> MonitorConnection::open(QString path, Limit limit) {
    const QDeadlineTimer deadline(limit);
    int socket = -1;
    // The first attempt comes before the deadline is checked. A failed one closes its socket, so
    // waiting piles up no descriptors.
    while ((socket = connectTo(path)) < 0) {
        if (deadline.hasExpired())
            throw MonitorError(QStringLiteral("timeout"), translated("%1: no virtual machine answers.").arg(path));
        co_await QCoro::sleepFor(10ms);
    }
    auto connection = std::make_unique<MonitorConnection>(socket);
    // A rest below a millisecond would be cut to 0, which execute() takes as unlimited: 0.4 ms
    // becomes 1 ms instead.
    const Limit left = std::max<Limit>(1ms, std::chrono::duration_cast<Limit>(deadline.remainingTimeAsDuration()));
    co_await connection->execute(QStringLiteral("query-version"), QJsonObject(), left);
    co_return connection;
}

QFuture<QJsonValue> MonitorConnection::execute(const QString& command, const QJsonObject& arguments, Limit limit) {
    return send(command, arguments, -1, limit);
}

QFuture<QJsonValue> MonitorConnection::passDescriptor(const QString& name, int descriptor) {
    return send(QStringLiteral("getfd"), {{QStringLiteral("fdname"), name}}, descriptor, unlimited);
}

QFuture<QJsonValue> MonitorConnection::send(const QString& command, const QJsonObject& arguments, int descriptor,
                                            Limit limit) {
    // Ids start at 1, so a message without one, which handle() reads as 0, matches no promise.
    const qint64 id = ++m_lastID;
    QPromise<QJsonValue>& promise = m_waiting[id];
    promise.start();
    QFuture<QJsonValue> answer = promise.future();
    // A copy of our own: the caller may close the original before the socket takes the message.
    const int copy = descriptor < 0 ? -1 : fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    // Both failures come back through the future. The copy is closed here because it never reaches
    // the queue, which would otherwise own it.
    if (!isOpen() || (descriptor >= 0 && copy < 0)) {
        if (copy >= 0) ::close(copy);
        fail(id, isOpen() ? MonitorError(QStringLiteral("closed"), systemError(errno)) : closedError());
        return answer;
    }
    const QJsonObject message{
        {QStringLiteral("execute"), command}, {QStringLiteral("arguments"), arguments}, {QStringLiteral("id"), id}};
    m_outgoing.push_back({QJsonDocument(message).toJson(QJsonDocument::Compact) + '\n', copy});
    // An answer doesn't stop the timer, but fail() then no longer finds the id and does nothing.
    // With m_timers as context, it can't fire once the connection is gone.
    if (limit != unlimited)
        QTimer::singleShot(limit, &m_timers, [this, id, command] {
            fail(id, {QStringLiteral("timeout"), translated("%1: the virtual machine doesn't answer.").arg(command)});
        });
    write();
    return answer;
}

// A message may go in pieces: if the socket takes 40 of 100 bytes, the other 60 stay at the front,
// so messages never mix.
void MonitorConnection::write() {
    while (!m_outgoing.empty()) {
        auto& [bytes, descriptor] = m_outgoing.front();
        iovec part{bytes.data(), size_t(bytes.size())};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))]{};
        if (descriptor >= 0) {
            message.msg_control = control;
            message.msg_controllen = sizeof control;
            cmsghdr* header = CMSG_FIRSTHDR(&message);
            header->cmsg_level = SOL_SOCKET;
            header->cmsg_type = SCM_RIGHTS;
            header->cmsg_len = CMSG_LEN(sizeof(int));
            memcpy(CMSG_DATA(header), &descriptor, sizeof(int));
        }
        const ssize_t sent = sendmsg(m_socket, &message, MSG_NOSIGNAL);
        if (sent < 0) {
            if (errno == EINTR) continue;
            // A broken connection shows when reading, after the last answers.
            m_writable->setEnabled(errno == EAGAIN);
            return;
        }
        // The descriptor went along with the first bytes. At -1 it is neither sent again with the
        // rest nor closed again by close().
        if (descriptor >= 0) ::close(std::exchange(descriptor, -1));
        bytes.remove(0, sent);
        if (bytes.isEmpty()) m_outgoing.pop_front();
    }
    m_writable->setEnabled(false);
}

void MonitorConnection::read() {
    const auto alive = m_lifetime.token();
    char buffer[16384];
    const ssize_t count = recv(m_socket, buffer, sizeof buffer, 0);
    if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (count <= 0) return close();
    m_incoming.append(buffer, count);
    qsizetype start = 0;
    for (qsizetype end; (end = m_incoming.indexOf('\n', start)) >= 0; start = end + 1) {
        handle(LenientJson::object(m_incoming.mid(start, end - start)));
        // The local token is asked first, since isOpen() reads a member that is gone if a callback
        // destroyed the connection.
        if (!alive || !isOpen()) return;
    }
    // Keeps an unfinished line: of 30 bytes with the last newline at 19, start is 20 and the last
    // 10 wait for their rest.
    m_incoming.remove(0, start);
}

void MonitorConnection::handle(const QJsonObject& message) {
    if (const QJsonValue event = message.value(QStringLiteral("event")); event.isString()) {
        // Calls a copy, so that a callback can replace onEvent or destroy the connection without
        // destroying itself while it runs.
        if (const auto callback = onEvent) callback(event.toString(), message.value(QStringLiteral("data")).toObject());
        return;
    }
    const qint64 id = message.value(QStringLiteral("id")).toInteger();
    if (const QJsonObject error = message.value(QStringLiteral("error")).toObject(); !error.isEmpty()) {
        fail(id, {error.value(QStringLiteral("class")).toString(), error.value(QStringLiteral("desc")).toString()});
    } else if (message.contains(QStringLiteral("return"))) {
        if (auto waiting = m_waiting.extract(id)) {
            waiting.mapped().addResult(message.value(QStringLiteral("return")));
            waiting.mapped().finish();
        }
    }
}

void MonitorConnection::fail(qint64 id, const MonitorError& error) {
    if (auto waiting = m_waiting.extract(id)) {
        waiting.mapped().setException(std::make_exception_ptr(error));
        waiting.mapped().finish();
    }
}

void MonitorConnection::close() {
    // Also stops a nested call from code that runs below, because m_socket is -1 before anyone is
    // told.
    if (!isOpen()) return;
    for (auto* notifier : {&m_readable, &m_writable}) {
        (*notifier)->setEnabled(false);
        notifier->release()->deleteLater(); // it may be what called us
    }
    ::close(std::exchange(m_socket, -1));
    for (const auto& outgoing : m_outgoing)
        if (outgoing.descriptor >= 0) ::close(outgoing.descriptor);
    m_outgoing.clear();
    while (!m_waiting.empty()) fail(m_waiting.begin()->first, closedError());
    // Comes last, and from a copy, because the callback may destroy this object.
    if (const auto callback = onClose) callback();
}

} // namespace Platform

#pragma once
#include "Platform/Foundation/Error.h"
#include "Platform/Foundation/Tasks.h"
#include <QFuture>
#include <QJsonObject>
#include <QPromise>
#include <QSocketNotifier>
#include <deque>
#include <map>

namespace Platform {

class MonitorError : public Error {
public:
    MonitorError(QString kind, const QString& text) : Error(text), kind(std::move(kind)) {}
    QString kind; // QEMU's class of the refusal ("DeviceNotFound"), or "closed", or "timeout"
};

// A control connection to a running QEMU, in its machine protocol. Commands are answered in any order; each one
// completes exactly once, with its answer or a MonitorError, also when the process dies:
//
//   auto monitor = co_await MonitorConnection::open(socketPath);
//   const QJsonValue status = co_await monitor->execute("query-status");
//
// Belongs to the thread that made it, which needs an event loop.
class MonitorConnection {
public:
    using Limit = std::chrono::milliseconds;
    static constexpr Limit unlimited{0};

    // Takes over a connected socket and greets QEMU; commands may follow at once.
    explicit MonitorConnection(int socket);
    ~MonitorConnection(); // what still waits ends as "closed"
    MonitorConnection(const MonitorConnection&) = delete;
    MonitorConnection& operator=(const MonitorConnection&) = delete;

    // Connects to a socket that a starting QEMU is about to create, and returns once it accepts commands.
    static QCoro::Task<std::unique_ptr<MonitorConnection>> open(QString path, Limit limit = std::chrono::seconds(10));

    // Sends the command now, awaited or not.
    QFuture<QJsonValue> execute(const QString& command, const QJsonObject& arguments = {}, Limit limit = unlimited);
    // Hands QEMU a copy of a descriptor under a name, for `fd:NAME` and arguments like it.
    QFuture<QJsonValue> passDescriptor(const QString& name, int descriptor);

    bool isOpen() const { return m_socket >= 0; }

    std::function<void(const QString& event, const QJsonObject& data)> onEvent;
    std::function<void()> onClose; // QEMU ended, or broke the connection; not for the destructor

private:
    struct Outgoing {
        QByteArray bytes;
        int descriptor = -1; // goes with the first byte
    };
    QFuture<QJsonValue> send(const QString& command, const QJsonObject& arguments, int descriptor, Limit limit);
    void write();
    void read();
    void handle(const QJsonObject& message);
    void close();
    void fail(qint64 id, const MonitorError& error);

    int m_socket = -1;
    std::unique_ptr<QSocketNotifier> m_readable, m_writable;
    QByteArray m_incoming;
    std::deque<Outgoing> m_outgoing;
    std::map<qint64, QPromise<QJsonValue>> m_waiting;
    qint64 m_lastID = 0;
    QObject m_timers;
    Lifetime m_lifetime;
};

} // namespace Platform

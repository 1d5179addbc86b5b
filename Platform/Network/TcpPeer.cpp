/*
 * Runs one transfer at a time on a client's socket, without waiting on the loop's thread for the
 * peer. run() stores the step function, takeSteps() repeats it until it is blocked, over or has
 * used up its turn, and afterSteps() chooses between another round, a wait for the socket and
 * conclude(). While a transfer runs, m_self keeps the object alive and m_isStepping keeps ready()
 * from starting a second series of steps.
 */
#include "Platform/Network/TcpPeer.h"
#include "Platform/Foundation/Tasks.h"
#include <sys/socket.h>

namespace Platform {

TcpPeer::TcpPeer(TcpRelayLoop& loop, Descriptor socket, std::chrono::milliseconds patience,
                 std::shared_ptr<void> admission)
    : loop(loop)
    , socket(std::move(socket))
    , admission(std::move(admission))
    , m_patience(patience) {}

void TcpPeer::run(Transfer transfer) {
    // m_self is set exactly while a transfer runs. conclude() empties it before it calls `then`,
    // which may therefore call run() again.
    Q_ASSERT(!m_self);
    m_transfer = std::move(transfer);
    m_self = shared_from_this();
    m_deadline = TcpRelayLoop::Clock::now() + m_patience;
    proceed();
}

void TcpPeer::ready(quint32) {
    // Noted even in the midst of steps, because the loop tells each change only once; afterSteps()
    // looks at it.
    m_hasNews = true;
    if (m_self && !m_isStepping) proceed();
}

// Threads of their own, since whoever sends or fetches files decides how long that takes.
static QThreadPool& transfers() {
    static QThreadPool* pool = [] {
        auto* made = new QThreadPool; // lives as long as the process
        made->setMaxThreadCount(8);
        return made;
    }();
    return *pool;
}

void TcpPeer::proceed() {
    // Cleared before the steps, so that news which comes during them is still there for
    // afterSteps().
    m_hasNews = false;
    m_isStepping = true;
    if (!m_transfer.touchesDisk) return afterSteps(takeSteps());
    // The steps have the transfer to themselves until the result is posted back: m_isStepping
    // holds off ready() and the patience timer.
    transfers().start([this] { loop.post([this, last = takeSteps()] { afterSteps(last); }); });
}

TcpPeer::Step TcpPeer::takeSteps() {
    // With 16, the sixteenth step that moves something ends the turn with Step::moved, and
    // afterSteps() puts the rest off.
    const int turn = m_transfer.touchesDisk ? 256 : 16;
    int count = 0;
    Step step;
    while ((step = m_transfer.step()) == Step::moved && ++count < turn) {
    }
    if (count > 0 && m_transfer.progressRenewsPatience) m_deadline = TcpRelayLoop::Clock::now() + m_patience;
    return step;
}

void TcpPeer::afterSteps(Step last) {
    const auto now = TcpRelayLoop::Clock::now();
    m_isStepping = false;
    if (last == Step::over || now >= m_deadline) return conclude();
    if (last == Step::moved || m_hasNews) {
        // Stays set until proceed() runs, or else ready() could start the steps a second time.
        m_isStepping = true;
        loop.at(now, [this] { proceed(); }); // the loop's other connections come first
    } else if (!m_timer) {
        // Only the first wait registers the socket. Registering also reports what is ready by
        // then, so nothing is lost since the blocked step.
        if (!loop.watch(socket.get(), *this)) return conclude();
        checkPatience();
    }
}

void TcpPeer::checkPatience() {
    // Armed anew before the check, so that conclude() finds a current timer to cancel. While steps
    // run, m_deadline may be written by another thread and isn't read. With 30 s of patience and
    // progress at 20 s, the timer of second 30 moves on to second 50.
    m_timer = loop.at(m_isStepping ? TcpRelayLoop::Clock::now() + m_patience : m_deadline, [this] {
        checkPatience();
        if (!m_isStepping && TcpRelayLoop::Clock::now() >= m_deadline) conclude();
    });
}

void TcpPeer::conclude() {
    if (const auto timer = std::exchange(m_timer, {})) {
        loop.cancel(*timer);
        loop.unwatch(socket.get());
    }
    // The loop holds the object until its round is over, as the callers up the stack still use it.
    loop.retire(std::exchange(m_self, {}));
    // Moved out first: `then` may call run(), which would overwrite the function being executed.
    if (const Transfer transfer = std::exchange(m_transfer, {}); transfer.then) transfer.then();
}

// The limit must be above zero, since recv() returns 0 for an empty request and that counts as the
// end. Real errors count as the end too.
TcpPeer::Step TcpPeer::receive(char* bytes, qint64 limit, qint64& count) {
    const ssize_t result = ::recv(socket.get(), bytes, size_t(limit), bytes ? 0 : MSG_TRUNC);
    count = std::max<qint64>(result, 0);
    if (result > 0) return Step::moved;
    if (result < 0 && errno == EAGAIN) return Step::blocked;
    m_hasEnded = true;
    return Step::over;
}

TcpPeer::Step TcpPeer::receiveMore(qint64 limit) {
    auto buffer = loop.takeBuffer(); // so that a silent peer costs no memory
    qint64 count = 0;
    const Step step = receive(buffer.get(), std::min<qint64>(limit, TcpRelayLoop::bufferSize), count);
    received.append(buffer.get(), count);
    loop.returnBuffer(std::move(buffer));
    return step;
}

TcpPeer::Step TcpPeer::send(QByteArrayView bytes, qint64& sent) {
    const ssize_t count = ::send(socket.get(), bytes.data() + sent, size_t(bytes.size() - sent), MSG_NOSIGNAL);
    if (count < 0) return errno == EAGAIN ? Step::blocked : Step::over;
    sent += count;
    return Step::moved;
}

// Zero while there is no blank line.
static qsizetype endOfHead(const QByteArray& bytes, qsizetype from) {
    // Only new bytes are searched for the line feed, but it is compared with all before it. "GET /
    // HTTP/1.1\r\n\r" followed by "\n" finds it at 17 and returns 18.
    for (qsizetype at = bytes.indexOf('\n', from); at >= 0; at = bytes.indexOf('\n', at + 1)) {
        const QByteArrayView before(bytes.data(), at);
        if (before.endsWith('\n') || before.endsWith("\n\r")) return at + 1;
    }
    return 0;
}

void TcpPeer::readHead(qsizetype limit, std::function<void(Head)> then) {
    const auto step = [this, limit] {
        const qsizetype searched = received.size();
        const Step step = receiveMore(limit - searched);
        m_headSize = endOfHead(received, searched);
        return m_headSize > 0 || received.size() == limit ? Step::over : step;
    };
    auto report = [this, limit, then = std::move(then)] {
        // A head that ends exactly at the limit is still whole. If the peer sent nothing, or went
        // silent below the limit, `then` isn't called and the connection closes with its last
        // owner.
        if (m_headSize > 0)
            then(Head::whole);
        else if (received.size() == limit)
            then(Head::tooLarge);
        else if (m_hasEnded && !received.isEmpty())
            then(Head::cutOff);
    };
    run({.step = step, .then = std::move(report), .progressRenewsPatience = false});
}

// Closing a socket that holds unread bytes resets the connection, and the peer may lose our reply.
void TcpPeer::finish(QByteArray lastBytes) {
    received.clear();
    auto sendAll = [this, bytes = std::move(lastBytes), sent = qint64(0)]() mutable {
        return sent < bytes.size() ? send(bytes, sent) : Step::over;
    };
    const auto discard = [this] {
        qint64 count = 0;
        return receive(nullptr, 1 << 20, count);
    };
    // Once the bytes are handed over, the peer sees our end, and what it still sends is thrown
    // away until it closes or the patience is over.
    run({.step = std::move(sendAll), .then = [this, discard] {
             ::shutdown(socket.get(), SHUT_WR);
             run({.step = discard, .progressRenewsPatience = false});
         }});
}

} // namespace Platform

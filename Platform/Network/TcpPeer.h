#pragma once
#include "Platform/Network/TcpRelayLoop.h"
#include <QByteArray>
#include <optional>

namespace Platform {

// A client that we talk to ourselves, one transfer after the other, on the thread of its loop. Between transfers any
// one thread may hold it; letting go of it then closes the connection.
class TcpPeer : public std::enable_shared_from_this<TcpPeer>, private TcpRelayLoop::Watcher {
public:
    TcpPeer(TcpRelayLoop& loop, Descriptor socket, std::chrono::milliseconds patience, std::shared_ptr<void> admission);

    enum class Step { moved, blocked, over };
    struct Transfer {
        std::function<Step()> step;         // moves one piece, and never waits for the peer
        std::function<void()> then = {};    // once it is over, or the peer was silent for too long
        bool touchesDisk = false;           // its steps run off the loop
        bool progressRenewsPatience = true; // or else all of it must be over in that time
    };
    void run(Transfer transfer);

    // Steps that are over when the peer has ended.
    Step receive(char* bytes, qint64 limit, qint64& count); // without `bytes`, they are thrown away
    Step receiveMore(qint64 limit);                         // into `received`
    Step send(QByteArrayView bytes, qint64& sent);

    // Reads up to the blank line that ends the head of a request; a peer that takes too long is dropped.
    enum class Head { whole, cutOff, tooLarge };
    void readHead(qsizetype limit, std::function<void(Head)> then);
    qsizetype headSize() const { return m_headSize; } // with the blank line

    // Sends the last bytes and ends the connection so that they arrive, also at a peer that is still sending.
    void finish(QByteArray lastBytes);

    TcpRelayLoop& loop;
    Descriptor socket;
    QByteArray received;
    std::shared_ptr<void> admission; // its place in a ConnectionQuota

private:
    void ready(quint32 events) override;
    void proceed();
    Step takeSteps();
    void afterSteps(Step last);
    void checkPatience();
    void conclude();

    const std::chrono::milliseconds m_patience;
    Transfer m_transfer;
    std::shared_ptr<TcpPeer> m_self; // while a transfer runs
    TcpRelayLoop::Clock::time_point m_deadline;
    std::optional<TcpRelayLoop::Timer> m_timer; // from its first wait on, when the socket is watched too
    qsizetype m_headSize = 0;
    bool m_isStepping = false; // off the loop, or put off to its next round
    bool m_hasNews = false;    // came meanwhile
    bool m_hasEnded = false;   // the peer sends no more
};

} // namespace Platform

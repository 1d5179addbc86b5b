#pragma once
#include "Platform/Network/TcpRelay.h"
#include "Platform/Network/TcpRelayLoop.h"
#include <atomic>
#include <deque>
#include <set>

namespace Platform {

class TcpRelayConnection;

// What a relay shares with its connections' threads.
struct TcpRelayState {
    explicit TcpRelayState(TcpRelay::Link link) : link(link) {}
    bool admit(const std::shared_ptr<TcpRelayConnection>& connection); // not once it has stopped

    static constexpr std::chrono::seconds patience{30}; // with a client that isn't relayed
    std::atomic<TcpRelay::Link> link;
    std::atomic<qint64> bytes{0};
    std::mutex lock;
    bool stopped = false;
    std::set<std::shared_ptr<TcpRelayConnection>> connections;
};

// A client and its target, on the thread of one loop. Each direction ends by itself, so that a client which has sent
// all still gets its reply.
class TcpRelayConnection : public std::enable_shared_from_this<TcpRelayConnection> {
public:
    TcpRelayConnection(std::shared_ptr<TcpRelayState> state, TcpRelayLoop& loop, Descriptor client,
                       std::shared_ptr<void> admission);
    void beginWith(const QByteArray& alreadyRead, const QByteArray& replyIfRefused);
    void connect(const TcpRelay::Target& target);
    void refuse();
    void cut(); // both sides learn that something is missing

    TcpRelayLoop& loop;

private:
    struct Side : TcpRelayLoop::Watcher {
        explicit Side(TcpRelayConnection& connection) : connection(connection) {}
        void ready(quint32 events) override;
        void breaks();
        TcpRelayConnection& connection;
        Descriptor socket;
        bool readable = false;
        bool writable = false;
        bool closing = false;  // the end follows what can still be read
        bool isUrgent = false; // a piece may end at an urgent byte, with more behind it
        bool isBroken = false;
    };
    struct Held {
        TcpRelayLoop::Buffer bytes;
        size_t begin, end;
        TcpRelayLoop::Clock::time_point due;
    };
    struct Direction {
        Side &from, &to;
        std::deque<Held> held;
        size_t heldBytes = 0;
        bool isLarge = false;                     // as its latest piece was: the next one moves without being copied
        std::unique_ptr<TcpRelayLoop::Pipe> pipe; // while it holds something
        TcpRelayLoop::Clock::time_point linkFree; // when the imitated link can take more
        std::chrono::milliseconds pause{5};       // until its last bytes are looked after again
        bool allRead = false;
        bool ended = false;
    };
    enum class Outcome { done, blocked, failed };

    void relay();
    void relay(Direction& direction);
    void end(Direction& direction);
    Outcome flush(Direction& direction);
    Outcome drain(Direction& direction);
    Outcome read(Direction& direction, TcpRelay::Link link);
    Outcome readPages(Direction& direction, std::unique_ptr<TcpRelayLoop::Pipe> pipe);
    Outcome hasRead(Direction& direction, ssize_t received);
    Outcome write(Side& to, const char* bytes, size_t& begin, size_t end);
    Outcome write(Side& to, size_t& begin, size_t end, const auto& send);
    void hold(Direction& direction, TcpRelayLoop::Buffer& buffer, size_t begin, size_t end,
              TcpRelayLoop::Clock::time_point due);
    void holdCopy(Direction& direction, QByteArrayView bytes, TcpRelayLoop::Clock::time_point due);
    void wakeAt(TcpRelayLoop::Clock::time_point time);
    void finish();

    const std::shared_ptr<TcpRelayState> m_state;
    std::shared_ptr<void> m_admission; // its place in a ConnectionQuota
    QByteArray m_replyIfRefused;       // until the target has said something
    Side m_client{*this}, m_target{*this};
    Direction m_up{m_client, m_target}, m_down{m_target, m_client};
    TcpRelayLoop::Clock::time_point m_wake = TcpRelayLoop::Clock::time_point::max();
};

} // namespace Platform

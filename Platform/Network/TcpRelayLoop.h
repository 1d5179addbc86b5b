#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QtGlobal>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <sys/epoll.h>
#include <vector>

namespace Platform {

// A thread that moves bytes between many sockets. Only post() may be called from other threads.
class TcpRelayLoop {
public:
    using Clock = std::chrono::steady_clock;

    class Watcher {
    public:
        virtual ~Watcher() = default;
        virtual void ready(quint32 events) = 0;
    };

    static TcpRelayLoop& next(); // they take turns

    void post(std::function<void()> work);
    // Tells of changes only: whoever is told goes on until the socket has no more.
    bool watch(int socket, Watcher& watcher);
    // The next event will probably be this one's, whose socket is then read without waiting to be told. Null after it
    // has gone.
    void expect(Watcher* watcher) { m_expected = watcher; }
    void unwatch(int socket); // closing isn't enough: a child that is being started holds the socket too
    using Timer = std::multimap<Clock::time_point, std::function<void()>>::iterator;
    Timer at(Clock::time_point time, std::function<void()> work);
    void cancel(Timer timer) { m_timers.erase(timer); } // one that hasn't rung
    // Keeps an object until no event of this round can still mean it.
    void retire(std::shared_ptr<void> object) { m_retired.push_back(std::move(object)); }

    static constexpr size_t bufferSize = 256 << 10;
    using Buffer = std::unique_ptr<char[]>;
    Buffer takeBuffer();
    void returnBuffer(Buffer buffer);

    // Takes a socket's pages, which another socket can have without a copy: that is twice as fast.
    struct Pipe {
        Descriptor out, in;
        size_t begin = 0, end = 0; // what it holds, of the piece that came in
    };
    static constexpr size_t pipeSize = 512 << 10;
    std::unique_ptr<Pipe> takePipe(); // none where all are in use
    void returnPipe(std::unique_ptr<Pipe> pipe);

private:
    TcpRelayLoop();
    void run();
    int wait(std::span<epoll_event> events);

    Descriptor m_poll, m_wakeUp;
    std::mutex m_lock;
    std::vector<std::function<void()>> m_posted;
    std::multimap<Clock::time_point, std::function<void()>> m_timers;
    std::vector<std::shared_ptr<void>> m_retired;
    std::vector<Buffer> m_buffers;
    std::vector<std::unique_ptr<Pipe>> m_pipes;
    int m_pipeCount = 0;     // with those in use
    bool m_isLively = false; // the last event came soon
    Watcher* m_expected = nullptr;
};

} // namespace Platform

#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QtGlobal>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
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
    void at(Clock::time_point time, std::function<void()> work);
    // Keeps an object until no event of this round can still mean it.
    void retire(std::shared_ptr<void> object) { m_retired.push_back(std::move(object)); }

    // Holds bytes inside the kernel on their way from one socket to another.
    struct Pipe {
        Descriptor out, in;
        size_t capacity = 0;
    };
    std::unique_ptr<Pipe> takePipe(); // null when there are no more descriptors
    void returnPipe(std::unique_ptr<Pipe> emptyPipe);

    char* scratch() { return m_scratch.data(); }
    static constexpr size_t scratchSize = 256 * 1024;

private:
    TcpRelayLoop();
    void run();

    Descriptor m_poll, m_wakeUp;
    std::mutex m_lock;
    std::vector<std::function<void()>> m_posted;
    std::multimap<Clock::time_point, std::function<void()>> m_timers;
    std::vector<std::shared_ptr<void>> m_retired;
    std::vector<std::unique_ptr<Pipe>> m_pipes;
    std::vector<char> m_scratch;
};

} // namespace Platform

/*
 * Runs the sockets of all relays on a few threads, each with an epoll set of its own. A round of
 * run() waits, tells the watchers their events, does the posted work, rings the timers that are
 * due and at last lets go of retired objects. Other threads come in through post(), which has a
 * lock and wakes the thread; timers, buffers and pipes have none and belong to the loop's thread.
 */
#include "Platform/Network/TcpRelayLoop.h"
#include "Platform/Foundation/Callbacks.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <sys/eventfd.h>
#include <thread>

namespace Platform {

TcpRelayLoop& TcpRelayLoop::next() {
    static const auto* loops = [] {
        auto* made = new std::vector<TcpRelayLoop*>; // their threads end with the process
        // Eight hardware threads or more give 4 loops, two give 1, and so does 0, which means that
        // the number isn't known.
        const unsigned count = std::clamp(std::thread::hardware_concurrency() / 2, 1u, 4u);
        for (unsigned i = 0; i < count; ++i) made->push_back(new TcpRelayLoop);
        return made;
    }();
    static std::atomic<size_t> turn{0};
    return *(*loops)[turn++ % loops->size()];
}

TcpRelayLoop::TcpRelayLoop()
    : m_poll(::epoll_create1(EPOLL_CLOEXEC))
    , m_wakeUp(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    // The null pointer tells the wake-up apart from the watchers in run().
    epoll_event event{.events = EPOLLIN, .data = {.ptr = nullptr}};
    if (::epoll_ctl(m_poll.get(), EPOLL_CTL_ADD, m_wakeUp.get(), &event) != 0)
        qFatal("The relay can't wait for connections: %s", strerror(errno));
    inThreadOfItsOwn([this] {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        pthread_setname_np(pthread_self(), "relay");
        run();
    });
}

void TcpRelayLoop::post(std::function<void()> work) {
    bool isFirst;
    {
        const std::lock_guard lock(m_lock);
        // If the list isn't empty, a wake-up is already on its way, and one is enough for all that
        // is in it.
        isFirst = m_posted.empty();
        m_posted.push_back(std::move(work));
    }
    if (isFirst) ::eventfd_write(m_wakeUp.get(), 1);
}

bool TcpRelayLoop::watch(int socket, Watcher& watcher) {
    // Edge-triggered: a state is told when it changes and not again, so a watcher has to remember
    // it until a call returns EAGAIN.
    epoll_event event{.events = EPOLLIN | EPOLLPRI | EPOLLOUT | EPOLLRDHUP | EPOLLET, .data = {.ptr = &watcher}};
    return ::epoll_ctl(m_poll.get(), EPOLL_CTL_ADD, socket, &event) == 0;
}

void TcpRelayLoop::unwatch(int socket) { ::epoll_ctl(m_poll.get(), EPOLL_CTL_DEL, socket, nullptr); }

TcpRelayLoop::Timer TcpRelayLoop::at(Clock::time_point time, std::function<void()> work) {
    return m_timers.emplace(time, std::move(work));
}

// Falling asleep and being woken takes longer than a peer on this host takes to answer, and whoever wakes us loses time
// too. So while events follow closely upon each other, the thread stays awake for the next.
int TcpRelayLoop::wait(std::span<epoll_event> events) {
    const auto poll = [&](int timeout) {
        return ::epoll_wait(m_poll.get(), events.data(), int(events.size()), timeout);
    };
    constexpr auto soon = std::chrono::microseconds(50);
    const auto start = Clock::now();
    const auto due = [this] { return m_timers.empty() ? Clock::time_point::max() : m_timers.begin()->first; };
    int count = 0;
    // Looks without sleeping for up to 50 microseconds or until a timer is due. In between, the
    // expected watcher is told to try reading, which may find the answer before epoll reports it.
    if (m_isLively)
        while ((count = poll(0)) == 0 && Clock::now() < std::min(due(), start + soon))
            if (m_expected) m_expected->ready(EPOLLIN);
    if (count == 0) {
        // Rounded up: with 0.3 ms left, a timeout of 0 would have the thread spin until the timer
        // is due.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(due() - Clock::now());
        count = poll(m_timers.empty() ? -1 : int(std::clamp<qint64>(left.count(), 0, 60'000)));
        // Counts the sleep too: an event within 100 microseconds of the start keeps the thread
        // awake next time.
        m_isLively = Clock::now() - start < 2 * soon;
    }
    return count;
}

void TcpRelayLoop::run() {
    std::array<epoll_event, 128> events;
    for (;;) {
        const int count = wait(events);
        bool posted = false;
        for (int i = 0; i < count; ++i) {
            if (auto* watcher = static_cast<Watcher*>(events[size_t(i)].data.ptr))
                survives([&] { watcher->ready(events[size_t(i)].events); });
            else
                posted = true;
        }
        if (posted) {
            // Read before the list is taken. The other way round, this could swallow the wake-up
            // of a piece posted in between, which would then lie there.
            eventfd_t times;
            ::eventfd_read(m_wakeUp.get(), &times);
            std::vector<std::function<void()>> work;
            {
                const std::lock_guard lock(m_lock);
                work.swap(m_posted);
            }
            for (const auto& piece : work) survives(piece);
        }
        // Taken once, so that work which sets a timer for a later moment can't keep the loop here;
        // new events come first.
        const auto now = Clock::now();
        while (!m_timers.empty() && m_timers.begin()->first <= now) {
            // Taken out before it runs, because its work may set and cancel timers.
            const auto timer = m_timers.extract(m_timers.begin());
            survives(timer.mapped());
        }
        // Not earlier, since events of this round may still point to watchers that were retired
        // during it.
        m_retired.clear();
    }
}

TcpRelayLoop::Buffer TcpRelayLoop::takeBuffer() {
    if (m_buffers.empty()) return Buffer(new char[bufferSize]);
    Buffer buffer = std::move(m_buffers.back());
    m_buffers.pop_back();
    return buffer;
}

void TcpRelayLoop::returnBuffer(Buffer buffer) {
    // Four idle buffers at most are kept; the others are freed. They come back with their old
    // contents, so only what was newly read into one counts.
    if (m_buffers.size() < 4) m_buffers.push_back(std::move(buffer));
}

// The system gives a user's programs little room in pipes, so that stalled connections must not have it all.
std::unique_ptr<TcpRelayLoop::Pipe> TcpRelayLoop::takePipe() {
    // m_pipeCount covers the pipes that are lent out as well as the idle ones. When all eight are
    // lent, the caller gets none and copies through a buffer.
    if (m_pipes.empty() && m_pipeCount < 8) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return {};
        ::fcntl(ends[1], F_SETPIPE_SZ, pipeSize);
        m_pipes.push_back(std::make_unique<Pipe>(Descriptor(ends[0]), Descriptor(ends[1])));
        ++m_pipeCount;
    }
    if (m_pipes.empty()) return {};
    auto pipe = std::move(m_pipes.back());
    m_pipes.pop_back();
    return pipe;
}

void TcpRelayLoop::returnPipe(std::unique_ptr<Pipe> pipe) {
    if (!pipe) return;
    // Equal marks mean that the pipe is empty. Any other is closed, and the lower count makes room
    // for a new one.
    if (pipe->begin == pipe->end)
        m_pipes.push_back(std::move(pipe));
    else
        --m_pipeCount; // nobody else may get what is left in it
}

} // namespace Platform

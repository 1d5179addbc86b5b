#include "Platform/Network/TcpRelayConnection.h"
#include "Platform/Network/TcpRelaySocket.h"
#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/socket.h>

namespace Platform {

using namespace std::chrono_literals;
using Clock = TcpRelayLoop::Clock;

// Up to here one copy costs less than handing pages through a pipe.
static constexpr size_t smallRead = 64 * 1024;

TcpRelayConnection::TcpRelayConnection(std::shared_ptr<TcpRelayState> state, Descriptor client)
    : loop(TcpRelayLoop::next())
    , m_state(std::move(state)) {
    m_client.socket = std::move(client);
}

void TcpRelayConnection::connect(const TcpRelay::Target& target) {
    if (!m_client.socket) return;
    const SocketAddress address(target.address, target.port);
    m_target.socket = relaySocket(address.family());
    if (!m_target.socket ||
        (::connect(m_target.socket.get(), address.get(), address.size()) != 0 && errno != EINPROGRESS))
        return cut();
    if (!loop.watch(m_target.socket.get(), m_target) || !loop.watch(m_client.socket.get(), m_client)) cut();
}

void TcpRelayConnection::cut() {
    const linger reset{.l_onoff = 1, .l_linger = 0};
    for (const Side* side : {&m_client, &m_target})
        if (side->socket) ::setsockopt(side->socket.get(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    finish();
}

void TcpRelayConnection::finish() {
    m_client.socket.close();
    m_target.socket.close();
    const std::lock_guard lock(m_state->lock);
    if (auto mine = m_state->connections.extract(shared_from_this())) loop.retire(std::move(mine.value()));
}

void TcpRelayConnection::Side::ready(quint32 events) {
    if (events & EPOLLERR) return connection.cut();
    if (events & (EPOLLIN | EPOLLRDHUP | EPOLLHUP)) readable = true;
    if (events & (EPOLLRDHUP | EPOLLHUP)) closing = true;
    if (events & EPOLLOUT) writable = true;
    connection.relay();
}

void TcpRelayConnection::relay() {
    if (!m_client.socket) return;
    for (Direction* direction : {&m_up, &m_down})
        if (!direction->ended && relay(*direction) == Outcome::failed) return cut();
    if (m_up.ended && m_down.ended) finish();
}

TcpRelayConnection::Outcome TcpRelayConnection::relay(Direction& d) {
    for (int round = 0; round < 64; ++round) {
        const Outcome flushed = flush(d);
        if (flushed == Outcome::failed) return flushed;
        if (d.allRead) {
            if (flushed == Outcome::done) {
                ::shutdown(d.to.socket.get(), SHUT_WR);
                d.ended = true;
            }
            return flushed;
        }
        const TcpRelay::Link link = m_state->link.load(std::memory_order_relaxed);
        Outcome read = flushed;
        if (link.bytesPerSecond > 0 && d.inPipe == 0)
            read = readSlowly(d, link);
        else if (flushed == Outcome::done)
            read = readAtOnce(d);
        if (read != Outcome::done) return read;
    }
    wakeAt(Clock::now()); // the loop's other connections come first
    return Outcome::blocked;
}

TcpRelayConnection::Outcome TcpRelayConnection::flush(Direction& d) {
    const auto wrote = [&](ssize_t count) {
        if (count > 0) return Outcome::done;
        if (count == 0 || errno != EAGAIN) return Outcome::failed;
        d.to.writable = false;
        return Outcome::blocked;
    };
    while (!d.held.empty()) {
        Held& first = d.held.front();
        if (first.due > Clock::now()) {
            wakeAt(first.due);
            return Outcome::blocked;
        }
        while (first.sent < first.bytes.size()) {
            if (!d.to.writable) return Outcome::blocked;
            const ssize_t count = ::send(d.to.socket.get(), first.bytes.data() + first.sent,
                                         first.bytes.size() - first.sent, MSG_NOSIGNAL);
            if (const Outcome outcome = wrote(count); outcome != Outcome::done) return outcome;
            first.sent += size_t(count);
        }
        d.heldBytes -= first.bytes.size();
        d.held.pop_front();
    }
    while (d.inPipe > 0) {
        if (!d.to.writable) return Outcome::blocked;
        const ssize_t count = ::splice(d.pipe->out.get(), nullptr, d.to.socket.get(), nullptr, d.inPipe,
                                       SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
        if (const Outcome outcome = wrote(count); outcome != Outcome::done) return outcome;
        d.inPipe -= size_t(count);
    }
    if (d.pipe && !d.isBulk) loop.returnPipe(std::move(d.pipe));
    return Outcome::done;
}

TcpRelayConnection::Outcome TcpRelayConnection::received(Direction& d, ssize_t count) {
    if (count > 0) {
        m_state->bytes.fetch_add(count, std::memory_order_relaxed);
        return Outcome::done;
    }
    if (count == 0) {
        d.allRead = true;
        d.isBulk = false;
        return Outcome::done;
    }
    if (errno != EAGAIN) return Outcome::failed;
    d.from.readable = false;
    return Outcome::blocked;
}

void TcpRelayConnection::hold(Direction& d, const char* bytes, size_t count, Clock::time_point due) {
    d.held.push_back({.bytes = {bytes, bytes + count}, .due = due});
    d.heldBytes += count;
}

TcpRelayConnection::Outcome TcpRelayConnection::readAtOnce(Direction& d) {
    if (!d.from.readable) return Outcome::blocked;
    if (d.isBulk && !d.pipe) d.pipe = loop.takePipe();
    if (d.isBulk && d.pipe) {
        const ssize_t count = ::splice(d.from.socket.get(), nullptr, d.pipe->in.get(), nullptr, d.pipe->capacity,
                                       SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
        const Outcome outcome = received(d, count);
        if (count > 0) d.inPipe = size_t(count);
        if (outcome == Outcome::blocked) {
            d.isBulk = false;
            loop.returnPipe(std::move(d.pipe));
        }
        return outcome;
    }
    const ssize_t count = ::recv(d.from.socket.get(), loop.scratch(), smallRead, 0);
    if (const Outcome outcome = received(d, count); count <= 0) return outcome;
    d.isBulk = size_t(count) == smallRead;
    if (!d.isBulk && !d.from.closing) d.from.readable = false; // that was all: more of it is told anew
    ssize_t sent = d.to.writable ? ::send(d.to.socket.get(), loop.scratch(), size_t(count), MSG_NOSIGNAL) : 0;
    if (sent < 0 && errno != EAGAIN) return Outcome::failed;
    sent = std::max<ssize_t>(sent, 0);
    if (sent < count) hold(d, loop.scratch() + sent, size_t(count - sent), {});
    return Outcome::done;
}

// The link takes a quarter of a second's worth at a time. A chunk arrives when all of it has passed and the latency is
// over; meanwhile the link takes the next.
TcpRelayConnection::Outcome TcpRelayConnection::readSlowly(Direction& d, TcpRelay::Link link) {
    const size_t chunk = std::clamp<size_t>(link.bytesPerSecond / 4, 1, TcpRelayLoop::scratchSize);
    const size_t onTheWay = size_t(link.bytesPerSecond) * link.oneWayLatencyMs / 1000;
    if (!d.from.readable || d.heldBytes > chunk + onTheWay) return Outcome::blocked;
    const auto now = Clock::now();
    if (now < d.linkFree) {
        wakeAt(d.linkFree);
        return Outcome::blocked;
    }
    const ssize_t count = ::recv(d.from.socket.get(), loop.scratch(), chunk, 0);
    if (const Outcome outcome = received(d, count); count <= 0) return outcome;
    if (size_t(count) < chunk && !d.from.closing) d.from.readable = false;
    // A timer that rings a little late costs the link nothing.
    d.linkFree =
        std::max(d.linkFree, now - 5ms) + std::chrono::nanoseconds(qint64(count) * 1'000'000'000 / link.bytesPerSecond);
    hold(d, loop.scratch(), size_t(count), d.linkFree + std::chrono::milliseconds(link.oneWayLatencyMs));
    return Outcome::done;
}

void TcpRelayConnection::wakeAt(Clock::time_point time) {
    if (time >= m_wake) return;
    m_wake = time;
    loop.at(time, [weak = weak_from_this(), time] {
        const auto self = weak.lock();
        if (!self) return;
        if (self->m_wake == time) self->m_wake = Clock::time_point::max();
        self->relay();
    });
}

} // namespace Platform

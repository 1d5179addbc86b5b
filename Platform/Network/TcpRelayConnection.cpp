/*
 * Passes bytes between a client and its target, in two directions that end separately. Events only
 * set flags on a Side, which stay until a system call finds nothing more to do; then relay() lets
 * each direction first write what it holds and only then read more. Bytes that can't go on wait in
 * the pipe or in `held`. A direction that has read all and written all comes to end(), and when
 * both have ended, finish() closes the sockets and gives the connection up. The loop's thread does
 * this work, while m_state is shared through its lock and atomics.
 */
#include "Platform/Network/TcpRelayConnection.h"
#include "Platform/Network/TcpPeer.h"
#include "Platform/Network/TcpRelaySocket.h"
#include <fcntl.h>
#include <linux/sockios.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace Platform {

using namespace std::chrono_literals;
using Clock = TcpRelayLoop::Clock;

// The set owns the connection until finish() takes it out.
bool TcpRelayState::admit(const std::shared_ptr<TcpRelayConnection>& connection) {
    const std::lock_guard guard(lock);
    if (!stopped) connections.insert(connection);
    return !stopped;
}

TcpRelayConnection::TcpRelayConnection(std::shared_ptr<TcpRelayState> state, TcpRelayLoop& loop, Descriptor client,
                                       std::shared_ptr<void> admission)
    : loop(loop)
    , m_state(std::move(state))
    , m_admission(std::move(admission)) {
    m_client.socket = std::move(client);
}

void TcpRelayConnection::beginWith(const QByteArray& alreadyRead, const QByteArray& replyIfRefused) {
    // An empty due time has long passed, so flush() sends these bytes as soon as the target takes
    // them.
    holdCopy(m_up, alreadyRead, {});
    m_replyIfRefused = replyIfRefused;
}

void TcpRelayConnection::connect(const TcpRelay::Target& target) {
    // The relay may have cut the connection while the target was being asked for.
    if (!m_client.socket) return;
    const SocketAddress address(target.address, target.port);
    m_target.socket = relaySocket(address);
    // EINPROGRESS is the usual case: the outcome arrives later as an event, writable or broken.
    if (!m_target.socket ||
        (::connect(m_target.socket.get(), address.get(), address.size()) != 0 && errno != EINPROGRESS))
        return refuse();
    // The client is watched only from here on. What it sent before isn't missed, since registering
    // reports what is ready already.
    if (!loop.watch(m_target.socket.get(), m_target) || !loop.watch(m_client.socket.get(), m_client)) cut();
}

void TcpRelayConnection::refuse() {
    if (m_replyIfRefused.isEmpty() || !m_client.socket) return cut();
    // The new peer watches the same socket on the same loop, which takes a descriptor only once.
    // If it wasn't watched yet, this does nothing.
    loop.unwatch(m_client.socket.get());
    std::make_shared<TcpPeer>(loop, std::move(m_client.socket), TcpRelayState::patience, std::move(m_admission))
        ->finish(m_replyIfRefused);
    // The client's socket has moved to the peer, so this closes only the target's.
    finish();
}

void TcpRelayConnection::cut() {
    // Lingering for zero seconds makes close() reset the connection, so that the other end sees an
    // error and not a regular end.
    const linger reset{.l_onoff = 1, .l_linger = 0};
    for (const Side* side : {&m_client, &m_target})
        if (side->socket) ::setsockopt(side->socket.get(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    finish();
}

void TcpRelayConnection::finish() {
    for (Side* side : {&m_client, &m_target}) {
        if (side->socket) loop.unwatch(side->socket.get());
        side->socket.close();
    }
    // The loop must not go on asking a side of a connection that is gone.
    loop.expect(nullptr);
    for (Direction* direction : {&m_up, &m_down}) loop.returnPipe(std::move(direction->pipe));
    m_admission.reset();
    const std::lock_guard lock(m_state->lock);
    // The object has to last until the round is over: relay() is still on the stack, and events
    // already fetched may point to its other side. A second call finds nothing to extract.
    if (auto mine = m_state->connections.extract(shared_from_this())) loop.retire(std::move(mine.value()));
}

void TcpRelayConnection::Side::ready(quint32 events) {
    if (events & EPOLLERR) breaks();
    // An end is something to read as well: recv() has to return 0 before the direction can finish.
    if (events & (EPOLLIN | EPOLLRDHUP | EPOLLHUP)) readable = true;
    if (events & (EPOLLRDHUP | EPOLLHUP)) closing = true;
    if (events & EPOLLPRI) isUrgent = true;
    if (events & EPOLLOUT) writable = true;
    connection.relay();
}

// What came before the error can still be read.
void TcpRelayConnection::Side::breaks() { isBroken = readable = closing = writable = true; }

void TcpRelayConnection::relay() {
    // An empty client socket means that the connection is finished. It is asked for each
    // direction, since the first may have closed everything.
    for (Direction* direction : {&m_up, &m_down})
        if (m_client.socket && !direction->ended) relay(*direction);
    if (m_client.socket && m_up.ended && m_down.ended) finish();
}

void TcpRelayConnection::relay(Direction& d) {
    for (int round = 0; round < 4; ++round) {
        // Older bytes go first, or else newly read ones would overtake them.
        Outcome outcome = d.to.isBroken ? Outcome::failed : flush(d);
        if (outcome == Outcome::done && d.allRead) return end(d);
        if (outcome != Outcome::failed) {
            const TcpRelay::Link link = m_state->link.load(std::memory_order_relaxed);
            // Without an imitated rate, a receiver that is full stops the reading, and TCP in turn
            // slows the sender. With one, bytes that are merely under way don't stop it; read()
            // sets its own bound.
            if (d.allRead || (outcome == Outcome::blocked && link.bytesPerSecond == 0)) return;
            outcome = read(d, link);
        }
        if (outcome == Outcome::blocked) return;
        if (outcome == Outcome::failed) {
            d.held.clear();
            d.ended = true; // nobody takes it; the other direction may still hold something
            break;
        }
        if (d.isLarge) break; // half a megabyte at a time
    }
    // Nothing new is told about bytes that are there already, so the connection has to wake
    // itself. This also lets the other direction see what a failure has changed on its side.
    wakeAt(Clock::now()); // the loop's other connections come first
}

void TcpRelayConnection::end(Direction& d) {
    // The reply is still there only if the target never sent a byte.
    if (&d == &m_down && !m_replyIfRefused.isEmpty()) return refuse();
    // A regular end is passed on as one, and the other direction stays open.
    if (!d.from.isBroken) {
        d.ended = true;
        if (!m_up.ended || !m_down.ended) ::shutdown(d.to.socket.get(), SHUT_WR); // or else both are closed now
        return;
    }
    // SIOCOUTQ counts what the receiver hasn't acknowledged yet. While there is some, end() is
    // tried again after 10 ms, 20, 40 and so on up to a second.
    int onTheWay = 0; // cutting the connection would take it back
    if (!d.to.isBroken && ::ioctl(d.to.socket.get(), SIOCOUTQ, &onTheWay) == 0 && onTheWay > 0)
        wakeAt(Clock::now() + (d.pause = std::min(2 * d.pause, 1000ms))); // a peer may stand still for hours
    else
        cut();
}

// Writes what is left in the pipe, and then what is due of the bytes that are held.
TcpRelayConnection::Outcome TcpRelayConnection::flush(Direction& d) {
    // The pipe was filled before anything in `held`, so it has to be empty first.
    if (const Outcome outcome = drain(d); outcome != Outcome::done) return outcome;
    while (!d.held.empty()) {
        Held& first = d.held.front();
        if (first.due > Clock::now()) {
            wakeAt(first.due);
            return Outcome::blocked;
        }
        const size_t before = first.begin;
        const Outcome outcome = write(d.to, first.bytes.get(), first.begin, first.end);
        // write() advances first.begin even when it blocks or fails midway, so the count is put
        // right before the outcome is looked at.
        d.heldBytes -= first.begin - before;
        if (outcome != Outcome::done) return outcome;
        d.held.pop_front();
    }
    return Outcome::done;
}

TcpRelayConnection::Outcome TcpRelayConnection::write(Side& to, const char* bytes, size_t& begin, size_t end) {
    // `begin` is captured by reference, so each further call goes on where the last one stopped.
    return write(to, begin, end, [&] { return ::send(to.socket.get(), bytes + begin, end - begin, MSG_NOSIGNAL); });
}

// A loop's thread blocks the signal that a closed socket sends here.
TcpRelayConnection::Outcome TcpRelayConnection::drain(Direction& d) {
    if (!d.pipe) return Outcome::done;
    const Outcome outcome = write(d.to, d.pipe->begin, d.pipe->end, [&] {
        return ::splice(d.pipe->out.get(), nullptr, d.to.socket.get(), nullptr, d.pipe->end - d.pipe->begin,
                        SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
    });
    if (outcome == Outcome::done) loop.returnPipe(std::exchange(d.pipe, {}));
    return outcome;
}

TcpRelayConnection::Outcome TcpRelayConnection::write(Side& to, size_t& begin, size_t end, const auto& send) {
    // `writable` is cleared only by EAGAIN, because only after that does the loop report the
    // socket as writable again.
    while (begin < end) {
        if (!to.writable) return Outcome::blocked;
        const ssize_t count = send();
        if (count > 0)
            begin += size_t(count);
        else if (errno == EAGAIN)
            to.writable = false;
        else {
            to.breaks();
            return Outcome::failed;
        }
    }
    return Outcome::done;
}

// An imitated link takes a quarter of a second's worth at a time. A chunk arrives when all of it has passed and the
// latency is over; meanwhile the link takes the next.
TcpRelayConnection::Outcome TcpRelayConnection::read(Direction& d, TcpRelay::Link link) {
    if (!d.from.readable) return Outcome::blocked;
    size_t limit = TcpRelayLoop::bufferSize;
    const bool isSlow = link.bytesPerSecond > 0;
    if (d.isLarge && !isSlow && !d.from.isUrgent)
        if (auto pipe = loop.takePipe()) return readPages(d, std::move(pipe));
    const auto now = isSlow ? Clock::now() : Clock::time_point();
    if (isSlow) {
        // At 1,000,000 bytes per second and 100 ms, a piece is up to 250,000 bytes and 100,000 are
        // on the way, so reading stops above 350,000 held. The lower bound of 1 matters, as recv()
        // for nothing would look like the end.
        limit = std::clamp<size_t>(link.bytesPerSecond / 4, 1, 256 << 10);
        const size_t onTheWay = size_t(link.bytesPerSecond) * link.oneWayLatencyMs / 1000;
        // No timer is needed here: flush() has set one for the first piece, or waits for the
        // receiver to be writable.
        if (d.heldBytes > limit + onTheWay) return Outcome::blocked;
        if (now < d.linkFree) {
            wakeAt(d.linkFree);
            return Outcome::blocked;
        }
    }

    auto buffer = loop.takeBuffer();
    const ssize_t received = ::recv(d.from.socket.get(), buffer.get(), limit, 0);
    Outcome outcome = hasRead(d, received);
    if (received > 0) {
        const size_t count = size_t(received);
        // A short piece saves the call that would only say EAGAIN. With the end already reported,
        // no further event would come, so reading must go on until recv() returns 0.
        if (count < limit && !d.from.closing && !d.from.isUrgent)
            d.from.readable = false; // that was all: more of it is told anew
        size_t begin = 0;
        // 250,000 bytes at 1,000,000 per second keep the link busy for 250 ms, and with 100 ms of
        // latency are due at 350. If the timer rings at 252, the next piece still counts from 250;
        // after a longer pause it counts from 5 ms ago.
        if (isSlow) {
            // A timer that rings a little late costs the link nothing.
            d.linkFree = std::max(d.linkFree, now - 5ms) +
                         std::chrono::nanoseconds(received * 1'000'000'000 / link.bytesPerSecond);
            hold(d, buffer, 0, count, d.linkFree + std::chrono::milliseconds(link.oneWayLatencyMs));
        } else if (outcome = write(d.to, buffer.get(), begin, count); outcome == Outcome::blocked)
            hold(d, buffer, begin, count, {});
        else
            loop.expect(&d.to); // its answer
    }
    // Empty if hold() has kept the buffer itself.
    if (buffer) loop.returnBuffer(std::move(buffer));
    return outcome;
}

TcpRelayConnection::Outcome TcpRelayConnection::readPages(Direction& d, std::unique_ptr<TcpRelayLoop::Pipe> pipe) {
    const ssize_t received = ::splice(d.from.socket.get(), nullptr, pipe->in.get(), nullptr, TcpRelayLoop::pipeSize,
                                      SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
    if (received == 0) { // the end, or an urgent byte before it: recv() can tell
        d.isLarge = false;
        loop.returnPipe(std::move(pipe));
        // Not blocked, so that relay() goes on and the next read uses recv().
        return Outcome::done;
    }
    const Outcome outcome = hasRead(d, received);
    // If nothing was there, begin and end are both 0, and drain() hands the pipe straight back.
    pipe->end = size_t(std::max<ssize_t>(received, 0));
    pipe->begin = 0;
    d.pipe = std::move(pipe);
    const Outcome drained = drain(d);
    return outcome == Outcome::done ? drained : outcome;
}

TcpRelayConnection::Outcome TcpRelayConnection::hasRead(Direction& d, ssize_t received) {
    // From 65536 bytes on, the next piece goes through a pipe.
    d.isLarge = received >= 64 << 10;
    if (received > 0) {
        m_state->bytes.fetch_add(received, std::memory_order_relaxed);
        // From its first byte on, the client has the target's answer, and ours must not follow it.
        if (&d == &m_down) m_replyIfRefused.clear();
    } else if (received < 0 && errno == EAGAIN) {
        d.from.readable = false;
        return Outcome::blocked;
    } else {
        // Both a regular end and an error finish the reading; isBroken tells end() which it was.
        // The outcome is still done, so what is held goes out first.
        if (received < 0) d.from.breaks();
        d.allRead = true;
    }
    return Outcome::done;
}

// Small pieces are copied, so that many of them don't each hold a large buffer.
void TcpRelayConnection::hold(Direction& d, TcpRelayLoop::Buffer& buffer, size_t begin, size_t end,
                              Clock::time_point due) {
    if (end - begin <= TcpRelayLoop::bufferSize / 2)
        return holdCopy(d, {buffer.get() + begin, buffer.get() + end}, due);
    // Takes the buffer away from the caller, who must not return it to the loop.
    d.heldBytes += end - begin;
    d.held.push_back({std::move(buffer), begin, end, due});
}

void TcpRelayConnection::holdCopy(Direction& d, QByteArrayView bytes, Clock::time_point due) {
    const size_t count = size_t(bytes.size());
    TcpRelayLoop::Buffer copy(new char[count]);
    memcpy(copy.get(), bytes.data(), count);
    d.heldBytes += count;
    d.held.push_back({std::move(copy), 0, count, due});
}

void TcpRelayConnection::wakeAt(Clock::time_point time) {
    // The earliest time wins. A later one needs no timer, since relay() works out anew what it
    // waits for.
    if (time >= m_wake) return;
    m_wake = time;
    // Held weakly, so that a pending timer doesn't keep a closed connection.
    loop.at(time, [weak = weak_from_this(), time] {
        const auto self = weak.lock();
        if (!self) return;
        // Reset before relay(), whose own calls of wakeAt() would otherwise be taken for later
        // ones and dropped. A timer that an earlier one has overtaken leaves m_wake alone.
        if (self->m_wake == time) self->m_wake = Clock::time_point::max();
        self->relay();
    });
}

} // namespace Platform

/*
 * Puts a relay between a client and a guest, both played by blocking sockets, and checks what each
 * end sees: the bytes, how the stream ends, the rate, and how many connections the relay still
 * counts. A test gives the relay a function that names the guest's address, starts the two peers
 * in background tasks and collects their futures on the main thread. A task that captures by
 * reference must be awaited before what it refers to goes.
 */
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/TcpRelay.h"
#include "Tests/Platform/Network/Sockets.h"
#include <csignal>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/wait.h>

using namespace Platform;
using namespace Sockets;
using namespace std::chrono_literals;

namespace {

struct Guest : Listener {
    TcpRelay::Reach reach() const {
        // Copies the port, so the function stays usable when the Guest is gone.
        return [port = port] { return answer(port); };
    }
    // Takes the port by value: the coroutine's frame has a copy of its own and depends neither on
    // the Guest nor on the lambda that called it.
    static QCoro::Task<TcpRelay::Target> answer(quint16 port) {
        co_return TcpRelay::Target{QHostAddress::LocalHost, port};
    }
};

// The guest answers only when the client has said that it is done.
Received exchange(TcpRelay& relay, const Guest& guest, const QByteArray& request, const QByteArray& reply) {
    auto answered = inBackground([&] {
        const Descriptor socket = guest.accept();
        // Returns only at the end of the stream, so the exchange stalls unless the relay passes on
        // the client's half-close and still keeps the way back open.
        const Received heard = receiveAll(socket);
        sendAll(socket, reply);
        return heard.bytes == request;
    });
    auto got = inBackground([port = relay.port(), request] {
        const Descriptor socket = connectTo(port);
        sendAll(socket, request);
        ::shutdown(socket.get(), SHUT_WR);
        return receiveAll(socket);
    });
    const Received received = result(got);
    // Also keeps the references valid that the guest's task has captured: it must end before this
    // function returns.
    EXPECT_TRUE(result(answered));
    return received;
}

TEST(TcpRelay, AClientThatHasSentAllGetsItsReply) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, guest.reach(), {});
    for (const qsizetype size : {0, 1, 65536, 20'000'000}) {
        const QByteArray bytes = noise(size);
        const Received reply = exchange(relay, guest, bytes, bytes);
        EXPECT_EQ(reply.error, 0);
        EXPECT_TRUE(reply.bytes == bytes) << size;
    }
    EXPECT_TRUE(eventually([&] { return relay.activeConnections() == 0; }));
    // Both directions count: the sizes add up to 20,065,537 bytes, and there and back makes
    // 40,131,074.
    EXPECT_EQ(relay.bytesRelayed(), 2 * (1 + 65536 + 20'000'000));
}

// As servers do that answer without reading the request.
TEST(TcpRelay, AReplyArrivesAlthoughTheGuestThenBreaksOff) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, guest.reach(), {});
    for (int round = 0; round < 100; ++round) {
        auto served = inBackground([&] {
            const Descriptor socket = guest.accept();
            // MSG_PEEK waits for the request but leaves it in the queue. When a socket is closed
            // with unread data, Linux sends a reset instead of an ordinary end; the client must
            // get "hello" first and then that same reset.
            char byte;
            ::recv(socket.get(), &byte, 1, MSG_PEEK);
            sendAll(socket, "hello");
            return true;
        });
        auto got = inBackground([port = relay.port()] {
            const Descriptor socket = connectTo(port);
            sendAll(socket, "request");
            return receiveAll(socket);
        });
        const Received received = result(got);
        ASSERT_EQ(received.bytes, "hello") << round;
        ASSERT_EQ(received.error, ECONNRESET);
        result(served);
    }
}

// Telnet sends one after Ctrl+C.
TEST(TcpRelay, AnUrgentByteKeepsItsPlace) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, guest.reach(), {});
    for (const qsizetype size : {3, 400'000}) {
        const QByteArray before = noise(size), after(size, 'a');
        for (int round = 0; round < 20; ++round) {
            // The guest hasn't asked for urgent data inline, so a plain recv would pass over a
            // byte sent to it as urgent. It gets all 2 * size + 1 bytes, 7 for size 3, only if the
            // relay sends that byte on as an ordinary one.
            auto heard = inBackground([&] { return receive(guest.accept(), 2 * size + 1); });
            auto sent = inBackground([&, port = relay.port()] {
                // Handed back through the future, so that the connection stays open while the
                // guest is still reading.
                auto client = std::make_shared<Descriptor>(connectTo(port));
                sendAll(*client, before);
                ::send(client->get(), "!", 1, MSG_OOB);
                sendAll(*client, after);
                return client;
            });
            ASSERT_TRUE(result(heard) == before + '!' + after) << size;
            result(sent);
        }
    }
}

TEST(TcpRelay, NothingIsLostWhenTheLinkChanges) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, guest.reach(), {});
    QTimer change;
    int turn = 0;
    // Odd turns set 100 MB per second with 3 ms of latency, even ones go back to the default link,
    // all while the bytes are flowing.
    change.callOnTimeout([&] { relay.setLink(++turn % 2 ? TcpRelay::Link{100'000'000, 3} : TcpRelay::Link{}); });
    change.start(2);
    const QByteArray bytes = noise(30'000'000);
    EXPECT_TRUE(exchange(relay, guest, bytes, bytes).bytes == bytes);
    // Without this, an exchange that ended before the timer had fired would prove nothing.
    EXPECT_GT(turn, 2);
}

TEST(TcpRelay, ASlowLinkKeepsItsRateAndLatency) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, guest.reach(), {.bytesPerSecond = 200'000, .oneWayLatencyMs = 100});
    qint64 fastest = INT_MAX; // a busy machine adds its own
    // Load can only lengthen a round, so the fastest counts, and the first that takes at most 1000
    // ms ends the loop.
    for (int round = 0; round < 20 && fastest > 1000; ++round) {
        QElapsedTimer timer;
        timer.start();
        exchange(relay, guest, noise(100'000), "x"); // half a second, and the latency twice
        fastest = std::min(fastest, timer.elapsed());
    }
    // 100,000 bytes at 200,000 a second take 500 ms, and twice 100 ms of latency make 700; the
    // bound comes to 689.
    EXPECT_GE(fastest, 700 - 2 * 5 - 1); // the link forgives a late timer 5 ms each way, and this clock cuts fractions
    EXPECT_LE(fastest, 1000);
}

TEST(TcpRelay, AReaderThatStallsStopsItsSender) {
    const Guest guest;
    for (const TcpRelay::Link link : {TcpRelay::Link{}, TcpRelay::Link{50'000'000, 1}}) {
        TcpRelay relay(0, Accept::thisHost, guest.reach(), link);
        auto accepted = inBackground([&] { return std::make_shared<Descriptor>(guest.accept()); });
        const Descriptor client = connectTo(relay.port());
        const auto stalled = result(accepted);
        const int small = 100'000;
        ::setsockopt(stalled->get(), SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
        const QByteArray bytes(1'000'000, 'x');
        qint64 sent = 0, before = -1;
        // A pass is 100 sends that don't wait, 2 ms apart. The loop ends when a whole pass has got
        // nothing through, which happens only if the relay stops reading while its reader stalls.
        // Starting before at -1 lets the first pass run.
        while (sent > before) {
            before = sent;
            for (int i = 0; i < 100; ++i) {
                const ssize_t count = ::send(client.get(), bytes.data(), size_t(bytes.size()), MSG_DONTWAIT);
                if (count > 0) sent += count;
                QThread::msleep(2);
            }
        }
        EXPECT_LT(sent, 60'000'000);
    }
}

// More of them than the relay has room for without copying; some break off with something on its way.
TEST(TcpRelay, StalledStreamsAreKeptApart) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, guest.reach(), {});
    const QByteArray bytes = noise(8'000'000);
    std::vector<QFuture<bool>> sent;
    std::vector<Descriptor> readers;
    // One connection at a time, so that readers[i] is the peer of sent[i]. Each stream starts 1000
    // bytes further into the noise, so bytes that stray into another stream are noticed.
    for (int i = 0; i < 60; ++i) {
        sent.push_back(inBackground([port = relay.port(), piece = bytes.mid(i * 1000)] {
            const Descriptor socket = connectTo(port);
            return sendAll(socket, piece) && ::shutdown(socket.get(), SHUT_WR) == 0 && receive(socket, 1) == "!";
        }));
        auto accepted = inBackground([&] { return std::make_shared<Descriptor>(guest.accept()); });
        readers.push_back(std::move(*result(accepted)));
        // At i = 2, 5, 8 this closes readers 1, 4, 7, whose data nobody has read: the ones with i
        // % 3 == 1 below.
        if (i % 3 == 2) readers[size_t(i - 1)].close();
    }
    for (int i = 0; i < 60; ++i) {
        if (i % 3 == 1) {
            // Either the sending fails or the "!" never comes.
            EXPECT_FALSE(result(sent[size_t(i)]));
            continue;
        }
        auto heard = inBackground([&reader = readers[size_t(i)]] {
            Received all = receiveAll(reader);
            // The sender holds its socket open until this arrives, so it also shows that each way
            // back leads to the right client.
            sendAll(reader, "!");
            return all.bytes;
        });
        EXPECT_TRUE(result(heard) == bytes.mid(i * 1000)) << i;
        EXPECT_TRUE(result(sent[size_t(i)])) << i;
    }
}

TEST(TcpRelay, AClientThatBreaksOffAfterSendingAllLeavesNothingOpen) {
    const Guest guest;
    // On the slow link, 20,000 bytes of reply take a second, so the client breaks off while they
    // are still on their way. With an empty reply the relay has nothing to write that could fail,
    // and must notice the break all the same.
    for (const TcpRelay::Link link :
         {TcpRelay::Link{}, TcpRelay::Link{.bytesPerSecond = 20'000, .oneWayLatencyMs = 50}})
        for (const qsizetype reply : {0, 20'000}) {
            TcpRelay relay(0, Accept::thisHost, guest.reach(), link);
            Descriptor client = connectTo(relay.port()), served;
            sendAll(client, "request");
            ::shutdown(client.get(), SHUT_WR);
            const auto answered = inBackground([&] {
                served = guest.accept();
                const QByteArray heard = receiveAll(served).bytes;
                return sendAll(served, noise(reply)) ? heard : QByteArray(); // and keeps its end open
            });
            EXPECT_EQ(result(answered), "request");
            // Lingering for 0 seconds makes close() send a reset instead of an ordinary end.
            const linger reset{.l_onoff = 1, .l_linger = 0};
            ::setsockopt(client.get(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
            client.close();
            EXPECT_TRUE(eventually([&] { return relay.activeConnections() == 0; })) << link.bytesPerSecond << reply;
        }
}

TEST(TcpRelay, ItsEndClosesThePortAndCutsConnections) {
    const Guest guest;
    auto relay = std::make_unique<TcpRelay>(0, Accept::thisHost, guest.reach(), TcpRelay::Link{});
    const quint16 port = relay->port();
    auto accepted = inBackground([&] { return std::make_shared<Descriptor>(guest.accept()); });
    const Descriptor client = connectTo(port);
    const auto server = result(accepted);
    // The port is still taken, and the constructor must say so by throwing.
    EXPECT_THROW(TcpRelay(port, Accept::thisHost, guest.reach(), {}), Platform::Error);

    relay.reset();
    // Nothing waits here, so the port must be closed by the time the destructor returns. Both
    // peers then read a reset, which can't be mistaken for the end of a complete stream.
    EXPECT_FALSE(connectTo(port));
    EXPECT_EQ(receiveAll(client).error, ECONNRESET);
    EXPECT_EQ(receiveAll(*server).error, ECONNRESET);
    EXPECT_NO_THROW(TcpRelay(port, Accept::everyone, guest.reach(), {}));
}

QCoro::Task<TcpRelay::Target> nowhere() {
    throw Platform::Error(QStringLiteral("gone"));
    // Never reached, but it makes this a coroutine: the error is kept in the task and thrown where
    // that is awaited, not at the call.
    co_return TcpRelay::Target();
}

TEST(TcpRelay, AClientIsTurnedAwayWhenTheGuestCantBeReached) {
    // The Guest below listens just long enough to get a port number; afterwards connections to it
    // are refused.
    quint16 closedPort;
    { closedPort = Guest().port; }
    const TcpRelay::Reach reaches[] = {nowhere, [closedPort] {
                                           Guest gone;
                                           gone.port = closedPort;
                                           return gone.reach()();
                                       }};
    for (const auto& reach : reaches) {
        TcpRelay relay(0, Accept::thisHost, reach, {});
        auto got = inBackground([port = relay.port()] { return receiveAll(connectTo(port)); });
        EXPECT_EQ(result(got).error, ECONNRESET);
        EXPECT_TRUE(eventually([&] { return relay.activeConnections() == 0; }));
    }
}

// The main thread is busy meanwhile, so no connection that was let in can end.
TEST(TcpRelay, AFloodLeavesTheProgramItsDescriptors) {
    const Guest guest;
    TcpRelay relay(0, Accept::thisHost, [] { return Guest::answer(0); }, {});
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // With a limit of 1024 descriptors this makes 129 clients; the cap keeps it to 8193 where the
    // limit is huge.
    std::vector<Descriptor> flood(std::min<rlim_t>(limit.rlim_cur, 65536) / 8 + 1);
    for (Descriptor& client : flood) client = connectTo(relay.port());
    // POLLIN also reports an end or a reset, so this waits until the relay has turned the last
    // client away.
    pollfd last{.fd = flood.back().get(), .events = POLLIN};
    EXPECT_EQ(::poll(&last, 1, 60'000), 1);
    EXPECT_LT(size_t(relay.activeConnections()), flood.size());

    flood.clear();
    EXPECT_TRUE(eventually([&] { return relay.activeConnections() == 0; }));
    // The process must have descriptors to spare again for a relay that works as usual.
    TcpRelay another(0, Accept::thisHost, guest.reach(), {});
    EXPECT_EQ(exchange(another, guest, "ping", "pong").bytes, "pong");
}

// Only the sanitizer can tell.
TEST(TcpRelay, HearsNothingOfAnEndedConnectionThatAChildStillHolds) {
    const Guest guest;
    std::optional<TcpRelay> relay(std::in_place, 0, Accept::thisHost, guest.reach(), TcpRelay::Link());
    const Descriptor client = connectTo(relay->port());
    sendAll(client, "a");
    Descriptor served;
    ASSERT_EQ(result(inBackground([&] { return receive(served = guest.accept(), 1); })), "a");
    // The child gets copies of all open descriptors, and as it never calls exec, close-on-exec
    // doesn't close them. What the relay closes next therefore stays open in the kernel.
    const pid_t child = ::fork();
    if (child == 0) ::_exit(int(::sleep(60)));
    relay.reset();
    // The outcome doesn't matter: the sending causes events on a connection whose relay is already
    // destroyed, and a handler that still ran would touch dead objects.
    eventually([&] { return !sendAll(client, "b"); }, 1);
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
}

} // namespace

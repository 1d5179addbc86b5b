/*
 * Times TCP traffic that goes to a small server in the same process, either directly or through
 * one of several forwarders. A guest listens on a loopback port chosen by the kernel, a way puts
 * the forwarder for one road in front of it, and the benchmarks send through sockets opened on
 * that way. The first byte on a connection selects how the guest treats it, so a socket has to be
 * opened with the kind that its benchmark needs. Where a peer program is missing, the way's port
 * is 0 and the benchmark returns before its loop.
 */
#include "Benchmarks/Support/Peers.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/TcpRelay.h"
#include "Tests/Support/Eventually.h"
#include <QTemporaryDir>
#include <csignal>
#include <malloc.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

// The relay beside socat and haproxy, and beside no relay at all, over the loopback.
namespace {

using namespace Platform;
using namespace Qt::StringLiterals;

sockaddr_in local(quint16 port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {.s_addr = htonl(INADDR_LOOPBACK)}};
}

// A failed connect gives back a closed descriptor, which callers test as false.
Descriptor connectTo(quint16 port) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address = local(port);
    // Without this, the kernel may hold back a small write until an earlier one is acknowledged,
    // and that wait would show in the round trips.
    const int on = 1;
    ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) socket.close();
    return socket;
}

// Reads what comes and, for each connection that begins with 'e', sends it back.
class Guest {
public:
    Guest() : m_socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address = local(0);
        socklen_t size = sizeof address;
        ::bind(m_socket.get(), reinterpret_cast<sockaddr*>(&address), size);
        ::listen(m_socket.get(), 4096);
        ::getsockname(m_socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
        // The bind asked for port 0, so the kernel chose one; getsockname has put it into address
        // in network byte order.
        port = ntohs(address.sin_port);
        // The thread keeps the listener's number, not its owner, and ends when accept fails.
        std::thread([listener = m_socket.get()] {
            for (;;) {
                const int client = ::accept(listener, nullptr, nullptr);
                if (client < 0) return;
                std::thread(serve, client).detach();
            }
        }).detach();
    }
    // Closing a listening socket doesn't wake a thread that is blocked in accept on Linux;
    // shutting it down does, with an error.
    ~Guest() { ::shutdown(m_socket.get(), SHUT_RDWR); }
    quint16 port = 0;

private:
    static void serve(int client) {
        const Descriptor socket(client);
        const int on = 1;
        ::setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        std::vector<char> buffer(64);
        // Reads one byte and no more, so that whatever follows it is left for the loop below.
        ssize_t count = ::recv(client, buffer.data(), 1, 0);
        // A connection closed before its first byte, such as the probe in start(), ends here
        // without a reply.
        if (count <= 0) return;
        const bool echoes = buffer[0] == 'e';
        // No answer is sent and nothing more is read, so what the client sends piles up in the
        // buffers along the way.
        if (buffer[0] == 's') ::pause(); // a reader that stalls
        ::send(client, "!", 1, MSG_NOSIGNAL);
        // An echo handles 64 bytes at a time, as much as one round trip sends; other kinds read up
        // to 1 MiB per call.
        if (!echoes) buffer.resize(1 << 20);
        // A count of 0 means that the client has shut down its sending side and that all it sent
        // has been read. The last '!' tells it so, and the benchmarks stop their clocks on it.
        while ((count = ::recv(client, buffer.data(), buffer.size(), 0)) > 0)
            if (echoes) ::send(client, buffer.data(), size_t(count), MSG_NOSIGNAL);
        ::send(client, "!", 1, MSG_NOSIGNAL);
    }
    Descriptor m_socket;
};

// The port is a parameter by value, so the coroutine's frame has its own copy and doesn't depend
// on the lambda that called it.
QCoro::Task<TcpRelay::Target> answer(quint16 port) { co_return TcpRelay::Target{QHostAddress::LocalHost, port}; }

// The temporary guest is gone by the time the number is used, which leaves the port for the
// program that is started next.
quint16 freePort() { return Guest().port; }

// The values are benchmark arguments and indexes into the labels in name(), so both must keep the
// same order. DenseRange(direct, socat) runs 0 to 3 and so leaves out socatLargeBuffers, which has
// to stay last.
enum Road : qint64 { direct, relay, haproxy, socat, socatLargeBuffers };

// A way to the guest, and the port where it begins: 0 where there is none.
struct Way {
    // Comes first because port is initialised from it; it is also destroyed last, after the
    // forwarder that connects to it.
    const Guest guest;
    // A direct road takes none of the branches in the constructor and keeps this value.
    quint16 port = guest.port;
    std::unique_ptr<TcpRelay> ours;
    std::unique_ptr<ChildProcess> theirs;
    QTemporaryDir folder;

    Way(benchmark::State& state, Road road, TcpRelay::Link link = {}) {
        if (road == relay) {
            ours = std::make_unique<TcpRelay>(
                0, Accept::thisHost, [to = guest.port] { return answer(to); }, link);
            port = ours->port();
        } else if (road == socat || road == socatLargeBuffers) {
            port = freePort();
            // With "fork" socat serves each connection in a child and goes on listening. Without
            // it, the probe in start() would use up the one connection that it takes.
            start(peer(state, u"socat"_s), {road == socat ? u"-b8192"_s : u"-b262144"_s,
                                            u"TCP-LISTEN:%1,bind=127.0.0.1,reuseaddr,fork,nodelay"_s.arg(port),
                                            u"TCP:127.0.0.1:%1,nodelay"_s.arg(guest.port)});
        } else if (road == haproxy) {
            port = freePort();
            QFile file(folder.filePath(u"haproxy.cfg"_s));
            file.open(QIODevice::WriteOnly);
            file.write(
                u"global\n maxconn 4000\ndefaults\n mode tcp\n option splice-auto\n timeout connect 5s\n"
                " timeout client 1m\n timeout server 1m\nlisten l\n bind 127.0.0.1:%1\n server s 127.0.0.1:%2\n"_s
                    .arg(port)
                    .arg(guest.port)
                    .toUtf8());
            // The configuration must be on disk before haproxy starts and reads it.
            file.close();
            // "-db" keeps haproxy in the foreground, so the child held in theirs is the one that
            // does the work.
            start(peer(state, u"haproxy"_s), {u"-db"_s, u"-f"_s, file.fileName()});
        }
    }
    void start(const QString& program, const QStringList& arguments) {
        // peer() has already marked the benchmark as skipped; port 0 makes it return.
        if (program.isEmpty()) {
            port = 0;
            return;
        }
        theirs = std::make_unique<ChildProcess>(
            ChildProcess::Options{.program = program, .arguments = arguments, .signalWhenApplicationEnds = SIGKILL});
        // Connects again and again until the program accepts. Each success is a real connection,
        // closed at once without a first byte.
        if (!eventually([&] { return bool(connectTo(port)); })) qFatal("%s doesn't listen.", qPrintable(program));
    }

    // The first byte says what the guest does; its answer says that the way is open.
    Descriptor open(char kind) const {
        Descriptor socket;
        QEventLoop loop; // the relay asks the main thread for its target
        // The blocking calls run on a thread of their own, which leaves this one free to run the
        // loop.
        std::jthread opening([&] {
            socket = connectTo(port);
            char reply;
            ::send(socket.get(), &kind, 1, MSG_NOSIGNAL);
            if (kind != 's') ::recv(socket.get(), &reply, 1, 0);
            // The quit is queued because the thread may finish before exec() begins: a direct call
            // would then have no effect and the loop would never end.
            QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
        });
        loop.exec();
        return socket;
    }
};

void name(benchmark::State& state) {
    static const char* const names[] = {"direct", "relay", "haproxy", "socat", "socat -b262144"};
    state.SetLabel(names[state.range(0)]);
}

// range(1) connections at once, a gigabyte in all.
void Throughput(benchmark::State& state) {
    const Way way(state, Road(state.range(0)));
    name(state);
    if (!way.port) return;
    constexpr qint64 total = 1 << 30;
    const qint64 streams = state.range(1);
    std::vector<Descriptor> sockets;
    for (auto _ : state) {
        // Closing the old connections and opening the new ones is left out of the time.
        state.PauseTiming();
        sockets.clear();
        for (int i = 0; i < streams; ++i) sockets.push_back(way.open('r'));
        state.ResumeTiming();
        std::vector<std::jthread> threads;
        for (const Descriptor& socket : sockets)
            threads.emplace_back([&socket, streams] {
                const std::vector<char> bytes(1 << 18);
                // Each stream sends its share in pieces of 256 KiB: with 4 streams that is
                // 268,435,456 bytes, or 1024 full pieces.
                for (qint64 left = total / streams; left > 0;)
                    left -= ::send(socket.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
                ::shutdown(socket.get(), SHUT_WR);
                char end;
                ::recv(socket.get(), &end, 1, 0);
            });
        // Destroying a jthread joins it, so this waits until the guest has confirmed the end of
        // each stream, still within the measured time.
        threads.clear();
    }
    state.SetBytesProcessed(state.iterations() * total);
}
BENCHMARK(Throughput)
    ->ArgsProduct({{direct, relay, haproxy, socat, socatLargeBuffers}, {1, 4}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void RoundTrip(benchmark::State& state) {
    const Way way(state, Road(state.range(0)));
    name(state);
    if (!way.port) return;
    // open() has already read the guest's '!', so the bytes that follow are echoes and nothing
    // else.
    const Descriptor socket = way.open('e');
    char bytes[64] = {};
    for (auto _ : state) {
        ::send(socket.get(), bytes, sizeof bytes, MSG_NOSIGNAL);
        ::recv(socket.get(), bytes, sizeof bytes, MSG_WAITALL);
    }
}
BENCHMARK(RoundTrip)->DenseRange(direct, socat)->UseRealTime()->Unit(benchmark::kMicrosecond);

void Connect(benchmark::State& state) {
    const Way way(state, Road(state.range(0)));
    name(state);
    if (!way.port) return;
    // The connection is closed at the end of each statement. The helper thread and event loop in
    // open() are part of the time on each road alike.
    for (auto _ : state) way.open('e');
}
BENCHMARK(Connect)->DenseRange(direct, socat)->UseRealTime()->Iterations(300)->Unit(benchmark::kMicrosecond);

// What the relay holds; the guest's threads, which live here too, take none of it.
double heapKB() {
    // uordblks counts what is in use in the ordinary heap, hblkhd the large blocks that malloc
    // maps separately; large buffers would be missed without the second.
    const struct mallinfo2 info = ::mallinfo2();
    return double(info.uordblks + info.hblkhd) / 1024;
}

void Memory(benchmark::State& state) {
    const Way way(state, relay);
    const Descriptor first = way.open('r');
    const std::vector<char> bytes(1 << 20);
    for (auto _ : state) {
        const double before = heapKB();
        std::vector<Descriptor> idle;
        for (int i = 0; i < 1000; ++i) idle.push_back(connectTo(way.port));
        // 1001 is the first connection and the 1000 idle ones, which have sent no byte.
        eventually([&] { return way.ours->activeConnections() == 1001; });
        const double withIdle = heapKB();
        const Descriptor stalled = way.open('s');
        qint64 sent = 0;
        for (int i = 0; i < 1000; ++i) {
            // A full socket gives -1 with MSG_DONTWAIT, which counts as 0 here. The pauses give
            // the relay at least a second in all to take what it will.
            sent += std::max<ssize_t>(::send(stalled.get(), bytes.data(), bytes.size(), MSG_DONTWAIT), 0);
            QThread::msleep(1);
        }
        state.counters["idle1000KB"] = withIdle - before;
        state.counters["stalledKB"] = heapKB() - withIdle;
        // This counts bytes in the kernel's socket buffers too, so it can be far more than the
        // growth of the heap.
        state.counters["acceptedKB"] = double(sent) / 1024;
    }
}
BENCHMARK(Memory)->Iterations(1);

// How near an imitated link comes to its rate, in the long run and with a second's worth.
void ImitatedRate(benchmark::State& state) {
    const TcpRelay::Link link{quint32(state.range(0)), quint32(state.range(1))};
    const Way way(state, relay, link);
    // Three seconds' worth at the nominal rate.
    const std::vector<char> bytes(size_t(link.bytesPerSecond) * 3);
    for (auto _ : state) {
        const Descriptor socket = way.open('r');
        const auto start = std::chrono::steady_clock::now();
        ::send(socket.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        ::shutdown(socket.get(), SHUT_WR);
        char end;
        ::recv(socket.get(), &end, 1, 0);
        const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
        // One way for the last data and one for the guest's answer. At 6,250,000 bytes/s and 8 ms,
        // 18,750,000 bytes in 3.016 s less 0.016 s give exactly 100%.
        const double latency = 2 * link.oneWayLatencyMs / 1000.0;
        state.counters["ofNominal%"] = 100 * double(bytes.size()) / (taken.count() - latency) / link.bytesPerSecond;
    }
}
BENCHMARK(ImitatedRate)
    ->Args({6'250'000, 8})
    ->Args({1'875'000, 22})
    ->Args({200'000, 100})
    ->Args({32'000, 225})
    ->Args({625'000, 300})
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

} // namespace

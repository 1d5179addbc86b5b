/*
 * Measures how fast LocalDomainGatewayEngine passes traffic on and how much heap its connections
 * take. Programs looks for the executables first, and a benchmark must check the state for an
 * error before it builds a Way from them. The Way starts the guest's server and the router of the
 * chosen road, and settles the port where requests go in. Traffic then runs Loads against that
 * port, while Memory opens plain sockets to it and compares the heap before and after.
 */
#include "Benchmarks/Support/Peers.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Tests/Platform/Network/Sockets.h"
#include "Tests/Support/Await.h"
#include "VexoVMCore/Gateway/LocalDomainGatewayEngine.h"
#include <QTemporaryDir>
#include <csignal>
#include <malloc.h>

// The gateway beside nginx and haproxy, which route by host name too and get as many threads. Another nginx plays the
// guest, and wrk the browsers.
namespace {

using namespace Platform;
using namespace Sockets;
using namespace Qt::StringLiterals;

// Another program that listens on `port`, and reads the configuration that `arguments` end with.
class Peer {
public:
    // Writes the configuration, starts the program and returns once the port accepts a connection,
    // so callers can use it at once. The file's path is appended to the arguments, so these must
    // end with the option that takes it, such as -c or -f.
    Peer(const QString& program, const QStringList& arguments, const QString& configuration) {
        const QString file = folder.filePath(u"configuration"_s);
        Files::replace(file, QString(configuration).replace(u"@PORT"_s, QString::number(port)).toUtf8());
        // QTemporaryDir lets only the owner in. This lets processes of other users reach files in
        // the folder by name.
        QFile::setPermissions(folder.path(), QFile::permissions(folder.path()) | QFile::ExeOther); // for its workers
        m_process.emplace(ChildProcess::Options{.program = program,
                                                .arguments = arguments + QStringList(file),
                                                .workingDirectory = folder.path(),
                                                .signalWhenApplicationEnds = SIGTERM});
        if (!eventually([&] { return bool(connectTo(port)); })) qFatal("%s doesn't listen.", qPrintable(program));
    }
    ~Peer() {
        m_process->stop();
        m_process->exit().waitForFinished(); // before its folder goes
    }
    const QTemporaryDir folder;
    // The temporary Listener is gone at the end of this line, which leaves its port to the
    // program.
    const quint16 port = Listener().port;

private:
    // Optional because the process can start only after the constructor has written its
    // configuration.
    std::optional<ChildProcess> m_process;
};

// With -p. nginx takes relative paths from its working directory, which is the Peer's folder, so
// the pid file, the temporary paths and a root of "." stay in there. Both values go into a single
// arg() call, so a % in the inserted block isn't taken for a place to fill.
std::unique_ptr<Peer> startNginx(const QString& program, int workers, const QString& http) {
    return std::make_unique<Peer>(program, QStringList{u"-p."_s, u"-estderr"_s, u"-c"_s},
                                  uR"(daemon off; pid pid; worker_processes %1; events { worker_connections 4096; }
            http { access_log off; keepalive_requests 100000000; client_body_temp_path t; proxy_temp_path t;
                   fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; %2 })"_s.arg(QString::number(workers),
                                                                                          http));
}

QCoro::Task<GuestNetwork::Endpoint> reachHere(QUuid, QString address, quint16 port) {
    // The guest listens on this computer, so the address and port are already where it can be
    // reached.
    co_return GuestNetwork::Endpoint{address, port};
}

// The values serve as the benchmark's argument and as the index into the labels in Way, so the
// order here and there must agree, and direct and haproxy must stay first and last for DenseRange.
enum Road : qint64 { direct, gateway, nginx, haproxy };

// The benchmark is skipped where one that it needs can't be had.
struct Programs {
    Programs(benchmark::State& state, Road road) {
        // Inside this struct haproxy is the member, so the enumerator needs its full name.
        if (road == Road::haproxy) haproxy = peer(state, u"haproxy"_s);
        // Needed on every road, since the guest is an nginx too.
        nginx = peer(state, u"nginx"_s);
        wrk = peer(state, u"wrk"_s);
    }
    QString nginx, haproxy, wrk;
};

// A way to the guest, and the port where it begins.
struct Way {
    const Programs programs;
    const std::unique_ptr<Peer> guest =
        startNginx(programs.nginx, 2, u"sendfile on; server { listen 127.0.0.1:@PORT; root .; }"_s);
    // Starts as the guest's own port, which the direct road keeps.
    quint16 port = guest->port;
    LocalDomainGatewayEngine ours{reachHere};
    std::unique_ptr<Peer> theirs;

    Way(benchmark::State& state, Road road, const Programs& programs) : programs(programs) {
        state.SetLabel(std::array{"direct", "gateway", "nginx", "haproxy"}[size_t(road)]);
        Files::replace(guest->folder.filePath(u"small"_s), QByteArray(200, 's'));
        Files::replace(guest->folder.filePath(u"large"_s), QByteArray(64 << 20, 'l'));
        if (road == gateway) {
            ours.start(0);
            // The slug is the first label of box.vexovm.localhost, the host name that the requests
            // carry.
            ours.updateRoutes({{.slug = u"box"_s, .guestIP = u"127.0.0.1"_s, .defaultWebPort = guest->port}});
            port = ours.activePort();
        } else if (road == nginx)
            theirs = startNginx(programs.nginx, 4,
                                uR"(upstream box { server 127.0.0.1:%1; keepalive 128; keepalive_requests 100000000; }
                server { listen 127.0.0.1:@PORT; server_name box.vexovm.localhost;
                         location / { proxy_pass http://box; proxy_http_version 1.1; proxy_set_header Connection "";
                                      proxy_buffering off; proxy_buffer_size 256k; proxy_buffers 4 256k; } })"_s.arg(
                                    port));
        else if (road == haproxy)
            theirs = std::make_unique<Peer>(programs.haproxy, QStringList{u"-db"_s, u"-f"_s},
                                            uR"(global
                nbthread 4
                maxconn 2000
                defaults
                mode http
                option splice-auto
                timeout connect 5s
                timeout client 1m
                timeout server 1m
                frontend gateway
                bind 127.0.0.1:@PORT
                use_backend box if { hdr_beg(host) -i box. }
                backend box
                server guest 127.0.0.1:%1
                )"_s.trimmed()
                                                    .arg(port) +
                                                u'\n');
        // Comes last because the routers' configurations above still need the guest's port as
        // their target.
        if (theirs) port = theirs->port;
    }
};

// Three seconds of requests.
class Load {
public:
    // wrk starts here and figure() waits for its end, so two Loads built one after the other run
    // at the same time. There are at most two threads and never more than connections, as wrk
    // demands: 64 connections get two, one gets one. The Host header is given because the address
    // holds only an IP, and the routers go by name.
    Load(const Way& way, const QString& path, int connections, const QStringList& more = {})
        : m_wrk({.program = way.programs.wrk,
                 .arguments = more + QStringList{u"-d3s"_s, u"--latency"_s, u"-t%1"_s.arg(std::min(connections, 2)),
                                                 u"-c%1"_s.arg(connections), u"-HHost: box.vexovm.localhost"_s,
                                                 u"http://127.0.0.1:%1/%2"_s.arg(way.port).arg(path)},
                 .output = {[this](const QByteArray& bytes) { m_report += QString::fromUtf8(bytes); }}}) {}

    // A figure of its report, in seconds or bytes.
    double figure(const QString& label) {
        // The future is passed as a parameter so that the coroutine keeps its own copy. Once wrk
        // has ended, further calls for other figures return without a wait.
        await([](QFuture<ChildProcess::Exit> exit) -> QCoro::Task<> { co_await exit; }(m_wrk.exit()));
        static const QMap<QString, double> units{
            {u"us"_s, 1e-6}, {u"ms"_s, 1e-3}, {u"KB"_s, 1 << 10}, {u"MB"_s, 1 << 20}, {u"GB"_s, 1 << 30}};
        // A line "50% 1.25ms" gives 1.25 and ms, so 0.00125. A number without a unit, as after
        // Requests/sec:, is multiplied by 1. The space before the label keeps "50%" from matching
        // the end of a longer number.
        const auto match = QRegularExpression(u"\\s"_s + label + u" +([0-9.]+)([A-Za-z]*)"_s).match(m_report);
        // Error responses can be quick, so a report that mentions them stops the run rather than
        // count as speed.
        if (!match.hasMatch() || m_report.contains(u"Non-2xx")) qFatal("wrk says: %s", qPrintable(m_report));
        return match.captured(1).toDouble() * units.value(match.captured(2), 1);
    }

private:
    // Declared before m_wrk so that it is there when the first output arrives and outlives the
    // process that adds to it.
    QString m_report;
    ChildProcess m_wrk;
};

void Traffic(benchmark::State& state) {
    const Road road{state.range(0)};
    const Programs programs(state, road);
    if (state.error_occurred()) return;
    const Way way(state, road, programs);
    for (auto _ : state) {
        state.counters["bytes/s"] = Load(way, u"large"_s, 4).figure(u"Transfer/sec:"_s);
        state.counters["requests/s"] = Load(way, u"small"_s, 64).figure(u"Requests/sec:"_s);
        // With Connection: close each request needs a new connection, so requests per second are
        // connections per second.
        state.counters["connections/s"] =
            Load(way, u"small"_s, 16, {u"-HConnection: close"_s}).figure(u"Requests/sec:"_s);
        Load bulk(way, u"large"_s, 4), small(way, u"small"_s, 1);
        state.counters["medianBesideBulk"] = small.figure(u"50%"_s);
        state.counters["99%BesideBulk"] = small.figure(u"99%"_s);
        // The figure isn't used, but the call waits for the bulk load and checks its report.
        bulk.figure(u"Transfer/sec:"_s);
    }
}
BENCHMARK(Traffic)->DenseRange(direct, haproxy)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

// What a thousand connections cost that have each sent these bytes.
void Memory(benchmark::State& state, const QByteArray& bytes) {
    const Programs programs(state, gateway);
    if (state.error_occurred()) return;
    const Way way(state, gateway, programs);
    // Large blocks are mapped outside the heap proper and counted in hblkhd, so both numbers are
    // needed for the bytes in use.
    const auto heapKB = [] { return double(::mallinfo2().uordblks + ::mallinfo2().hblkhd) / 1024; };
    for (auto _ : state) {
        const double before = heapKB();
        std::vector<Descriptor> clients;
        // The descriptors stay in the vector so that all thousand connections are still open when
        // the heap is read again.
        for (int i = 0; i < 1000; ++i) sendAll(clients.emplace_back(connectTo(way.port)), bytes);
        // The condition never holds, so this waits out its limit and gives the gateway time to
        // take in the connections and their bytes.
        eventually([] { return false; }, 2);
        state.counters["KB"] = heapKB() - before;
    }
}
BENCHMARK_CAPTURE(Memory, silent, QByteArray())->Iterations(1);
BENCHMARK_CAPTURE(Memory, idle, "GET /small HTTP/1.1\r\nHost: box.vexovm.localhost\r\n\r\n")->Iterations(1);
// One byte short of the limit and without a line end, so the head stays unfinished.
BENCHMARK_CAPTURE(Memory, stalledHead, QByteArray(TcpRelay::headLimit - 1, 'x'))->Iterations(1);
BENCHMARK_CAPTURE(Memory, endlessHead, QByteArray(1 << 20, 'x'))->Iterations(1);

} // namespace

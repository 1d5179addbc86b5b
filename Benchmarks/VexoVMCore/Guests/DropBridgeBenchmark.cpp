// Uploads by curl: to the bridge and, beside it, to nginx; and how soon the bridge answers a ping meanwhile.
#include "Benchmarks/Support/Peers.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/WebServers.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"
#include <sys/resource.h>

namespace {

using namespace Qt::StringLiterals;

// Its main thread goes on serving while the line runs.
void shell(const QString& folder, const QString& line) {
    // Folder and line are taken by value, so the coroutine has its own copies while it is
    // suspended. With -e the shell stops at the first command that fails, and its exit code then
    // ends the benchmark below.
    const auto run = [](QString folder, QString line) -> QCoro::Task<VexoProcessResult> {
        co_return co_await Platform::inBackground(VexoProcessRunner::run, u"/bin/sh"_s, QStringList{"-ec", line},
                                                  VexoProcessRunner::Options{.workingDirectory = folder});
    };
    if (const auto result = await(run(folder, line)); result.exitCode)
        qFatal("%s: %s", qPrintable(line), result.stderr.data());
}

double peakMegabytes() {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    // Linux counts this in KiB, so 204,800 gives 200. It is the highest value since the process
    // began and never falls, so a difference shows only growth beyond the earlier peak.
    return double(usage.ru_maxrss) / 1024;
}

// Asks every few milliseconds while it lives.
class Pinger {
public:
    Pinger(quint16 port, const QString& token) {
        m_thread.reset(QThread::create([=, this] {
            for (; !m_done; QThread::msleep(5)) {
                QElapsedTimer timer;
                timer.start();
                QTcpSocket socket;
                socket.connectToHost(QHostAddress::LocalHost, port);
                socket.write("GET /v1/ping?token=" + token.toUtf8() + " HTTP/1.1\r\n\r\n");
                // The time includes the connection, which is new for each ping, and ends with the
                // first bytes of the answer. A ping without an answer adds no number.
                if (socket.waitForReadyRead()) m_milliseconds << double(timer.nsecsElapsed()) / 1e6;
            }
        }));
        m_thread->start();
    }
    // Ends the thread, so it must be called before the Pinger is destroyed.
    void report(benchmark::State& state) {
        // The last ping may still wait for an answer from the bridge, which this thread serves.
        // Events are therefore handled between short waits; a single long wait would hold that
        // answer up.
        m_done = true;
        while (!m_thread->wait(1)) QCoreApplication::processEvents();
        std::ranges::sort(m_milliseconds);
        // Both picks rely on the sorted order and on at least one answer: of 200 numbers they take
        // those at index 100 and 198.
        state.counters["pingMedianMs"] = m_milliseconds[m_milliseconds.size() / 2];
        state.counters["ping99Ms"] = m_milliseconds[m_milliseconds.size() * 99 / 100];
    }

private:
    std::atomic<bool> m_done = false;
    // Written by the thread alone until report() has seen it end, and read only after that, so it
    // needs no lock.
    QList<double> m_milliseconds;
    std::unique_ptr<QThread> m_thread;
};

struct Ground {
    QTemporaryDir folder;
    VMGuestDropBridgeServer bridge{folder.filePath("staging"), folder.filePath("downloads")};
    // The port and the token come from the bridge, so they must stay declared below it.
    const quint16 port = bridge.startIfNeeded(0);
    const QUuid machine = QUuid::createUuid();
    const QString token = bridge.token(machine, u"VM"_s);

    Ground() {
        // Whatever address an upload comes from, it belongs to this one machine, whose token the
        // requests carry.
        bridge.machineAt = [this](const QHostAddress&) { return machine; };
    }

    double secondsOf(const QString& curlOptions) const {
        QElapsedTimer timer;
        timer.start();
        // With -f an HTTP error becomes a failing exit code, so a refused upload can't pass for a
        // quick one. --noproxy keeps a proxy from the environment out of the measurement.
        shell(folder.path(), u"curl -fsS --noproxy '*' --retry 5 --retry-connrefused "_s + curlOptions);
        const double seconds = double(timer.nsecsElapsed()) / 1e9;
        // Cleared after the clock has been read, so each upload begins without earlier files and
        // the removal isn't counted. After an upload to nginx there may be nothing to remove,
        // which -f accepts.
        shell(folder.path(), u"rm -rf downloads"_s);
        return seconds;
    }
    double upload(const QString& file, const QString& query) const {
        return secondsOf(
            u"-X POST -T %1 'http://127.0.0.1:%2/v1/upload?token=%3&%4'"_s.arg(file).arg(port).arg(token, query));
    }
};

void upload256MiB(benchmark::State& state) {
    if (peer(state, u"nginx"_s).isEmpty()) return;
    // A body size of 0 turns nginx's limit off, which would otherwise refuse a file this large.
    const Nginx nginx(
        "dav_methods PUT; create_full_put_path on; client_max_body_size 0; client_body_buffer_size 256k;");
    const Ground ground;
    shell(ground.folder.path(), u"head -c 256M /dev/urandom > big"_s);
    const double before = peakMegabytes();
    Pinger pinger(ground.port, ground.token);
    // Larger than any real time, so the first upload replaces it. The best of the seven is kept,
    // which leaves out turns that something else slowed down.
    double ours = 1e9, theirs = 1e9;
    for (auto _ : state) {
        ours = std::min(ours, ground.upload(u"big"_s, u"name=big"_s));
        // The Pinger goes on during this upload too, so its figures cover times when the bridge
        // has only pings to answer.
        theirs = std::min(theirs, ground.secondsOf(u"-T big "_s + nginx.url(u"big"_s).toString()));
    }
    pinger.report(state);
    state.counters["bestSeconds"] = ours;
    state.counters["nginxBestSeconds"] = theirs;
    state.counters["grownMB"] = peakMegabytes() - before;
}

void unpack5000Files(benchmark::State& state) {
    const Ground ground;
    // 20,000,000 lines at 4,000 a file make the 5,000 files. Four-letter suffixes allow 456,976
    // names, so they suffice.
    shell(ground.folder.path(),
          u"mkdir many; seq 20000000 | split -l 4000 -a 4 - many/; python3 -m zipfile -c many.zip many"_s);
    Pinger pinger(ground.port, ground.token);
    for (auto _ : state) state.counters["seconds"] = ground.upload(u"many.zip"_s, u"name=many.zip&extract=1"_s);
    pinger.report(state);
}

BENCHMARK(upload256MiB)->Iterations(7)->Unit(benchmark::kMillisecond);
BENCHMARK(unpack5000Files)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

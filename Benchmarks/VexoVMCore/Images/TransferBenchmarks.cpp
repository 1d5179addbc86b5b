// Downloads and pulls beside curl on the same server. The argument limits each connection, in MB/s; 0 doesn't.
#include "Benchmarks/Support/Peers.h"
#include "Tests/VexoVMCore/Images/TestTartImage.h"
#include "VexoVMCore/Images/TartOCIPullEngine.h"
#include "VexoVMCore/Images/VMImageDownloaderService.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QElapsedTimer>
#include <QSslConfiguration>
#include <malloc.h>
#include <sys/resource.h>

namespace {

// For 100 this gives "limit_rate 100m;", at which a single connection needs about 2.56 s for 256
// MiB. For 0 it gives "0m", which nginx takes as no limit.
QString rateLimit(const benchmark::State& state) { return QString("limit_rate %1m;").arg(state.range(0)); }

double secondsOf(const std::function<void()>& work) {
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e9;
}

// Onto the disk, as ours are.
double curlSeconds(const QStringList& addresses) {
    const QTemporaryDir folder;
    return secondsOf([&] {
        // --output-dir has to be last, because the folder's path is appended as its value. The
        // addresses follow it.
        const QStringList options =
            QString("-sf --parallel --parallel-immediate --parallel-max 4 --remote-name-all --output-dir").split(u' ');
        if (!runCommand("curl", options + QStringList{folder.path()} + addresses).ok) qFatal("curl failed");
        for (const QFileInfo& file : QDir(folder.path()).entryInfoList(QDir::Files))
            runCommand("sync", {file.filePath()});
    });
}

// Of this process, or of its children that have ended.
double processorSeconds(int who) {
    rusage usage;
    ::getrusage(who, &usage);
    return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

double statusMegabytes(const QByteArray& name) {
    const QByteArray status = Platform::Files::read("/proc/self/status");
    // Takes the first word after the name: "VmHWM: 204800 kB" gives 204800, and divided by 1024
    // that is 200.
    return status.mid(status.indexOf(name) + name.size()).simplified().split(' ').first().toDouble() / 1024;
}

void measure(benchmark::State& state, const QStringList& addresses, const std::function<void(QString folder)>& ours) {
    double ourSeconds = 0, theirSeconds = 0;
    ::malloc_trim(0);
    // Writing 5 sets the kernel's peak back to the memory resident now, so VmHWM covers only this
    // measurement. Free heap is returned just before, or it would count in the new peak. If the
    // file can't be opened, the peak since the start of the process remains.
    if (QFile peak("/proc/self/clear_refs"); peak.open(QFile::WriteOnly)) peak.write("5");
    // Children count once they have ended and been waited for, as curl and sync have. The server
    // is still running, so its time isn't in there.
    const double ourStart = processorSeconds(RUSAGE_SELF), theirStart = processorSeconds(RUSAGE_CHILDREN);
    for (auto _ : state) {
        const QTemporaryDir folder;
        const double seconds = secondsOf([&] { ours(folder.path()); });
        // Only our transfer is the benchmark's time. The curl run in the same turn goes into the
        // ratios alone: 6 s against 12 s give a timesCurl of 0.5.
        state.SetIterationTime(seconds);
        ourSeconds += seconds;
        theirSeconds += curlSeconds(addresses);
    }
    state.counters["timesCurl"] = ourSeconds / theirSeconds;
    state.counters["processorTimesCurl"] =
        (processorSeconds(RUSAGE_SELF) - ourStart) / (processorSeconds(RUSAGE_CHILDREN) - theirStart);
    state.counters["peakMB"] = statusMegabytes("VmHWM:");
}

void measureDownload(benchmark::State& state, const Nginx& server, const QUrl& address) {
    server.put(address.fileName(), randomFileContents(256 << 20));
    measure(state, {address.toString()}, [&](const QString& folder) {
        QEventLoop loop;
        VMImageDownloaderService service;
        // Set before the download starts so that no update is missed. A failed job ends the
        // process, since the loop would otherwise wait for a completion that doesn't come.
        service.onJobUpdated = [&](const VMDownloadJob& job) {
            if (job.errorMessage) qFatal("%s", qPrintable(*job.errorMessage));
            if (job.isCompleted) loop.quit();
        };
        service.startDownload("OS", address, folder + "/os.iso");
        loop.exec();
    });
}

void Download(benchmark::State& state) {
    if (peer(state, "nginx").isEmpty()) return;
    const Nginx server(rateLimit(state));
    measureDownload(state, server, server.url("os.iso"));
}

void SecureDownload(benchmark::State& state) {
    if (peer(state, "nginx").isEmpty()) return;
    const QTemporaryDir folder;
    const QString certificate = folder.filePath("certificate"), key = folder.filePath("key");
    // Borrows a free port from the system and gives it back before nginx starts, because the port
    // has to be written into the configuration.
    QTcpServer probe;
    probe.listen(QHostAddress::LocalHost);
    const quint16 port = probe.serverPort();
    probe.close();
    // With -nodes the key has no passphrase, so nginx can read it unattended.
    const QString making = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost";
    if (!runCommand("openssl", making.split(u' ') << "-out" << certificate << "-keyout" << key).ok)
        qFatal("openssl failed");
    QSslConfiguration trust = QSslConfiguration::defaultConfiguration();
    trust.addCaCertificates(certificate);
    // The certificate is signed by itself, so both sides must be told to trust it before their
    // first request: Qt through its default configuration, curl through the environment it
    // inherits.
    QSslConfiguration::setDefaultConfiguration(trust);
    qputenv("CURL_CA_BUNDLE", QFile::encodeName(certificate));
    const Nginx server(
        rateLimit(state) +
        QString("listen 127.0.0.1:%1 ssl; ssl_protocols TLSv1.3; ssl_certificate %2; ssl_certificate_key %3;")
            .arg(QString::number(port), certificate, key));
    measureDownload(state, server, QUrl(QString("https://localhost:%1/os.iso").arg(port)));
}

// A disk of 512 MB that packs to half.
QStringList publishHalfEmptyDisk(const Nginx& server) {
    // Each turn adds 1 MiB of random bytes, which don't shrink, and 1 MiB of zeros, which shrink
    // to almost nothing. After 256 turns the disk is full.
    QByteArray disk;
    while (disk.size() < 512 << 20) disk += randomFileContents(1 << 20) + QByteArray(1 << 20, 0);
    TestTartImage image(disk, 64 << 20);
    image.publish(server);
    QStringList addresses;
    // These are the blobs the pull fetches too, but curl merely stores them, while our side also
    // makes a machine of them.
    for (const OCILayerDescriptor& layer : image.layers)
        addresses << server.url("v2/team/box/blobs/" + layer.digest).toString();
    return addresses;
}

void PullMachine(benchmark::State& state) {
    if (peer(state, "nginx").isEmpty()) return;
    const Nginx server(rateLimit(state));
    // The image is published while the arguments are evaluated, so that work is over before
    // measure() takes its starting values.
    measure(state, publishHalfEmptyDisk(server), [&](const QString& folder) {
        await(TartOCIPullEngine::pullAndCreateMachine(server.host() + "/team/box:1.0", {.storageRoot = folder}));
    });
}

// UseManualTime() makes the benchmark report what measure() passes to SetIterationTime().
BENCHMARK(Download)->Arg(100)->Arg(0)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(SecureDownload)->Arg(100)->Arg(0)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(PullMachine)->Arg(25)->Arg(0)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

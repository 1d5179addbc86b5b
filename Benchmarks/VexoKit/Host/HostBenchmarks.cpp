/*
 * Measures the process runner and the SHA-256 checksum under load: a child that floods both its
 * output streams, a child that does nothing, and one large file hashed here and by sha256sum.
 */
#include "VexoKit/Host/VexoChecksum.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include <benchmark/benchmark.h>
#include <sys/resource.h>

namespace {

// The process's peak so far, which never falls. A difference of two readings therefore shows
// growth beyond any earlier peak, not what is in use now.
double memoryInMB() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

// A child that writes 1 GB to each stream: the growth of the most memory ever used should be next to nothing.
void childWritesOneGigabyteToBothStreams(benchmark::State& state) {
    // The "&" makes both streams fill at the same time, so a runner that emptied one before the
    // other would leave a writer stuck on a full pipe.
    const QStringList script{QStringLiteral("-c"),
                             QStringLiteral("head -c 1000000000 /dev/zero & head -c 1000000000 /dev/zero >&2; wait")};
    const double before = memoryInMB();
    for (auto _ : state) VexoProcessRunner::run(QStringLiteral("/bin/sh"), script);
    state.counters["grownMB"] = memoryInMB() - before;
    state.SetBytesProcessed(int64_t(state.iterations()) * 2'000'000'000);
}
BENCHMARK(childWritesOneGigabyteToBothStreams)->UseRealTime()->Unit(benchmark::kMillisecond);

void startOfAChild(benchmark::State& state) {
    for (auto _ : state) VexoProcessRunner::run(QStringLiteral("/bin/true"), {});
}
BENCHMARK(startOfAChild)->UseRealTime()->Unit(benchmark::kMicrosecond);

// Written on the first call and shared by both hash benchmarks, which call it before their loops
// to keep the writing out of the time.
const QString& bigFile() {
    static const QTemporaryDir folder;
    static const QString path = [] {
        QFile file(folder.filePath(QStringLiteral("big")));
        if (!file.open(QIODevice::WriteOnly)) qFatal("no file to hash");
        QByteArray block(1 << 20, 'x');
        // 1000 blocks of 1 MiB, or 1,048,576,000 bytes, the same as the 1000 << 20 reported below.
        for (int i = 0; i < 1000; ++i) file.write(block);
        return file.fileName();
    }();
    return path;
}

void sha256OfAGigabyte(benchmark::State& state) {
    const QString path = bigFile();
    for (auto _ : state) benchmark::DoNotOptimize(VexoChecksum::sha256(path));
    state.SetBytesProcessed(int64_t(state.iterations()) * (1000 << 20));
}
BENCHMARK(sha256OfAGigabyte)->UseRealTime()->Unit(benchmark::kMillisecond);

void sha256sumOfTheSameFile(benchmark::State& state) {
    const QString path = bigFile();
    // Includes starting the program, which the checksum made in this process doesn't need.
    for (auto _ : state) VexoProcessRunner::run(QStringLiteral("/usr/bin/sha256sum"), {path});
    state.SetBytesProcessed(int64_t(state.iterations()) * (1000 << 20));
}
BENCHMARK(sha256sumOfTheSameFile)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

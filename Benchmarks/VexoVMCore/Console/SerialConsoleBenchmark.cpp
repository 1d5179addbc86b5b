/*
 * Forks a child that writes console text at a set pace into a VMSerialConsoleBridge, while the
 * parent runs an event loop with a 5 ms timer. The timer's handler measures its own lateness and
 * also looks whether the child has ended, which ends the loop. The bridge has to exist before the
 * fork, because the child writes to the descriptor it inherits.
 */
#include "VexoVMCore/Console/VMSerialConsoleBridge.h"
#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// What a guest that prints 10 MB/s in tiny writes costs the studio: its processor time (the guest is a process of its
// own and doesn't count), and how late the main thread gets to a timer while it takes every announcement.

namespace {

constexpr int bytesPerSecond = 10'000'000, seconds = 3;

double processorSeconds() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    const auto in = [](timeval t) { return double(t.tv_sec) + double(t.tv_usec) / 1e6; };
    return in(usage.ru_utime) + in(usage.ru_stime);
}

void print(int descriptor, const QByteArray& text, qsizetype writeSize) {
    QElapsedTimer clock;
    clock.start();
    // The pace follows the clock: after 50 ms up to 500,000 bytes may have been written, and
    // beyond that the loop sleeps. A writer that has fallen behind doesn't sleep until it has
    // caught up. The whole run is 30,000,000 bytes.
    for (qint64 written = 0; written < qint64(bytesPerSecond) * seconds;) {
        while (written * 1000 > clock.elapsed() * bytesPerSecond) ::usleep(200);
        for (int i = 0; i < 200; ++i) {
            // The offset stays below text.size() - writeSize, so no write reads past the end. The
            // text must therefore be longer than writeSize, or the divisor would be zero.
            const ssize_t n =
                ::write(descriptor, text.constData() + written % (text.size() - writeSize), size_t(writeSize));
            // A partial write advances by what went through, and a failed one leaves the position
            // alone, so the same bytes are tried again.
            if (n > 0) written += n;
        }
    }
}

void serialConsole(benchmark::State& state, const QByteArray& line) {
    const QByteArray text = line.repeated(1000);
    for (auto _ : state) {
        VMSerialConsoleBridge bridge;
        qsizetype announcements = 0;
        bridge.onOutputUpdate = [&](const QString& shown) {
            benchmark::DoNotOptimize(shown.constData());
            ++announcements;
        };
        const pid_t guest = ::fork();
        // The child leaves by _exit(), so it runs none of the parent's destructors or exit
        // handlers and flushes no copied buffers.
        if (guest == 0) {
            print(bridge.guestOutput(), text, state.range(0));
            ::_exit(0);
        }

        const double before = processorSeconds();
        double worst = 0, sum = 0;
        int ticks = 0;
        QElapsedTimer clock, total;
        clock.start();
        total.start();
        QEventLoop loop;
        QTimer tick;
        tick.setTimerType(Qt::PreciseTimer);
        QObject::connect(&tick, &QTimer::timeout, [&] {
            // A tick that comes 7.2 ms after the last is 2.2 ms late. One that comes after 4.9 ms
            // gives -0.1, which the sum counts as 0, so early ticks don't hide late ones.
            const double late = double(clock.nsecsElapsed()) / 1e6 - 5;
            clock.restart();
            worst = std::max(worst, late);
            sum += std::max(0.0, late);
            // waitpid() returns 0 while the child runs. Asking every twentieth tick, about every
            // 100 ms, keeps the question itself cheap, and it also means that ticks is at least 20
            // when the mean is taken.
            if (++ticks % 20 == 0 && ::waitpid(guest, nullptr, WNOHANG) != 0) loop.quit();
        });
        tick.start(5);
        loop.exec();
        const double elapsed = double(total.elapsed()) / 1000;
        // The amount is fixed, so this falls when the bridge holds the guest up: 30 MB in 3 s are
        // 10, in 4 s only 7.5.
        state.counters["MB/s"] = double(bytesPerSecond) * seconds / 1e6 / elapsed;
        state.counters["processor%"] = 100 * (processorSeconds() - before) / elapsed;
        state.counters["announcements/s"] = double(announcements) / elapsed;
        state.counters["mainDelayMeanMs"] = sum / ticks;
        state.counters["mainDelayWorstMs"] = worst;
    }
}

BENCHMARK_CAPTURE(serialConsole, plain, "[    1.234567] virtio_blk virtio1: [vda] 67108864 512-byte sectors\r\n")
    ->Arg(1)
    ->Arg(16)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);
// Writes of 16 bytes don't line up with this text, so escape sequences and multibyte characters
// reach the bridge in pieces.
BENCHMARK_CAPTURE(serialConsole, coloured, "\x1B[32mok\x1B[0m \x1B[1mçalışıyor\x1B[0m ✓ test_of_something\r\n")
    ->Arg(16)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

} // namespace

/*
 * Times a virtual machine run through VirtualMachine against QEMU started directly with QProcess,
 * once for starting and once for going on from saved memory. Both sides boot the same small guest
 * and watch its console text for a marker, while a polling loop keeps Qt's events moving. The
 * benchmarks set each iteration's time themselves, so preparing and stopping a guest can stay out
 * of it.
 */
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/MonitorConnection.h"
#include "Platform/Virtualization/VirtualMachine.h"
#include "Tests/Support/TinyGuest.h"
#include <QElapsedTimer>
#include <benchmark/benchmark.h>
#include <fcntl.h>

// What this layer costs beside QEMU started by hand with the same hardware: the time from start to the first byte on
// the guest's console, and the time that it takes a guest of 4 GiB, a sixteenth of them written to, to go on from a
// file.

using namespace Platform;
using namespace Qt::StringLiterals;

namespace {

// Must agree with "-m 4096" in ByHand, which is in MiB.
constexpr qint64 memory = qint64(4) << 30;

// Checks the condition between short rounds of events, without sleeping, so little time is lost
// before it is noticed. Nothing but the condition ends it.
void runLoopUntil(const std::function<bool()>& holds) {
    while (!holds()) QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
}

// Two pipes that stand for the guest's serial line. The machine's configuration gets the
// descriptors in line without owning them, so a console has to outlive its machine.
struct Console {
    Console() {
        int ends[2][2];
        for (auto* pipe : ends)
            if (::pipe2(pipe, O_CLOEXEC) != 0) qFatal("no pipe");
        // The guest reads from the first pipe and writes to the second; the opposite ends stay
        // here.
        line = {ends[0][0], ends[1][1]};
        input = Descriptor(ends[0][1]);
        // Made non-blocking below, since shows() is polled and a waiting read would stop the event
        // loop.
        output = Descriptor(ends[1][0]);
        ::fcntl(output.get(), F_SETFL, O_NONBLOCK);
    }
    // line holds plain descriptors that have to be closed by hand; input and output close
    // themselves.
    ~Console() {
        ::close(line.input);
        ::close(line.output);
    }
    bool shows(const QByteArray& part) {
        char bytes[4096];
        // Text is gathered over calls, so a marker split between two reads is still found. Nothing
        // is dropped, so a marker once seen stays seen.
        if (const auto count = ::read(output.get(), bytes, sizeof bytes); count > 0) text.append(bytes, count);
        return text.contains(part);
    }
    void type(const QByteArray& command) {
        if (::write(input.get(), command.constData(), size_t(command.size())) < 0) qFatal("no console");
    }
    SerialConsole line;
    Descriptor input, output;
    QByteArray text;
};

// Fills a sixteenth with what is no zero.
const QByteArray fill = "mount -t tmpfs -o size=1G tmp /tmp; tr '\\0' x </dev/zero | head -c 268435456 >/tmp/full; "
                        "echo fi''lled\n";

MachineConfiguration machine(const Console& console) {
    const TinyGuest& guest = TinyGuest::arm64();
    MachineConfiguration machine;
    machine.memory = memory;
    machine.kernel = LinuxKernel{guest.kernel, guest.initialRAMDisk, guest.commandLine};
    machine.serialConsole = console.line;
    return machine;
}

struct ByHand {
    explicit ByHand(const QStringList& more = {}) {
        const TinyGuest& guest = TinyGuest::arm64();
        monitor = folder.filePath(u"monitor"_s);
        const QString hardware = u"-nodefaults -display none -M virt-7.2,gic-version=3 -cpu cortex-a76 -m 4096 "
                                 "-device qemu-xhci -device virtio-rng-pci -device virtio-balloon-pci "
                                 "-device virtio-serial-pci -chardev stdio,id=console,signal=off "
                                 "-device virtconsole,chardev=console"_s;
        // The hardware is split at each space, so none of its arguments may contain one. Paths and
        // the kernel's command line are separate items for that reason.
        process.start(u"qemu-system-aarch64"_s,
                      hardware.split(u' ') +
                          QStringList{u"-kernel"_s, guest.kernel, u"-initrd"_s, guest.initialRAMDisk, u"-append"_s,
                                      guest.commandLine, u"-qmp"_s, u"unix:%1,server=on,wait=off"_s.arg(monitor)} +
                          more);
    }
    ~ByHand() {
        process.kill();
        process.waitForFinished();
    }
    bool shows(const QByteArray& part) {
        text += process.readAllStandardOutput();
        return text.contains(part);
    }
    QTemporaryDir folder;
    QString monitor;
    QProcess process;
    QByteArray text;
};

void firstByte(benchmark::State& state) {
    // Whatever the first call has to prepare is done here, outside the first iteration's time.
    TinyGuest::arm64();
    for (auto _ : state) {
        QElapsedTimer timer;
        timer.start();
        Console console;
        VirtualMachine guest(machine(console));
        // The task is kept but not awaited: the clock stops at the first line break on the
        // console, whether or not start() has finished.
        const auto start = guest.start();
        runLoopUntil([&] { return console.shows("\n"); });
        // Set before the guest is stopped, which keeps stopping out of the figure.
        state.SetIterationTime(double(timer.nsecsElapsed()) / 1e9);
        QCoro::waitFor(guest.stop());
    }
}

void firstByteByHand(benchmark::State& state) {
    TinyGuest::arm64();
    for (auto _ : state) {
        QElapsedTimer timer;
        timer.start();
        ByHand guest;
        runLoopUntil([&] { return guest.shows("\n"); });
        state.SetIterationTime(double(timer.nsecsElapsed()) / 1e9);
    }
}

void goOn(benchmark::State& state) {
    QTemporaryDir folder;
    const QString file = folder.filePath(u"memory"_s);
    Console console;
    VirtualMachine guest(machine(console));
    QCoro::waitFor(guest.start());
    runLoopUntil([&] { return console.shows("Ready at"); });
    console.type(fill);
    // The command writes the word as fi''lled, which the shell joins when it runs echo. The
    // console's echo of the typed line therefore doesn't match, and this waits for the real
    // output.
    runLoopUntil([&] { return console.shows("filled"); });
    QElapsedTimer timer;
    timer.start();
    QCoro::waitFor(guest.saveState(file));
    state.counters["saveSeconds"] = double(timer.elapsed()) / 1000;
    for (auto _ : state) {
        // The guest is stopped before the timer starts again, so the time covers restoring and
        // resuming.
        QCoro::waitFor(guest.stop());
        timer.start();
        QCoro::waitFor(guest.restoreState(file));
        QCoro::waitFor(guest.resume());
        state.SetIterationTime(double(timer.nsecsElapsed()) / 1e9);
    }
}

void goOnByHand(benchmark::State& state) {
    QTemporaryDir folder;
    const QString file = folder.filePath(u"memory"_s);
    // Sends one command and runs the event loop until its answer is there, so that the steps below
    // follow one another.
    const auto command = [](MonitorConnection& monitor, const QString& name, const QJsonObject& arguments = {}) {
        const auto answer = monitor.execute(name, arguments);
        runLoopUntil([&] { return answer.isFinished(); });
        return answer.result().toObject();
    };
    {
        // This guest lives in a block of its own and is killed at its end, before the first timed
        // start.
        ByHand guest;
        runLoopUntil([&] { return guest.shows("Ready at"); });
        guest.process.write(fill);
        runLoopUntil([&] { return guest.shows("filled"); });
        const auto monitor = QCoro::waitFor(MonitorConnection::open(guest.monitor));
        // Halted first, so that memory doesn't change while it is written out.
        command(*monitor, u"stop"_s);
        // About a tebibyte per second, so QEMU's own bandwidth limit doesn't decide how long the
        // saving takes.
        command(*monitor, u"migrate-set-parameters"_s, {{u"max-bandwidth"_s, qint64(1) << 40}});
        command(*monitor, u"migrate"_s, {{u"uri"_s, u"exec:cat >"_s + file}});
        // "migrate" answers before the transfer is over; the file is complete when the status says
        // so.
        runLoopUntil([&] { return command(*monitor, u"query-migrate"_s).value("status"_L1) == "completed"_L1; });
    }
    for (auto _ : state) {
        QElapsedTimer timer;
        timer.start();
        // QEMU has to be given the same hardware as the one that saved the state, and the shared
        // constructor sees to that. The time includes starting the process.
        ByHand guest({u"-incoming"_s, u"exec:cat "_s + file});
        const auto monitor = QCoro::waitFor(MonitorConnection::open(guest.monitor));
        // The state was saved while halted, so the guest waits to be told.
        runLoopUntil([&] { return command(*monitor, u"query-status"_s).value("status"_L1) != "inmigrate"_L1; });
        command(*monitor, u"cont"_s);
        state.SetIterationTime(double(timer.nsecsElapsed()) / 1e9);
    }
}

} // namespace

BENCHMARK(firstByte)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(firstByteByHand)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(goOn)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(goOnByHand)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

int main(int argc, char** argv) {
    // Must exist before the benchmarks run, as they process events and start processes.
    QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}

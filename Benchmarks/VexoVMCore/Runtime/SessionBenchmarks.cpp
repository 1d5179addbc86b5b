/*
 * Runs the same measurements on two machine types: Ours goes through VMRuntimeController, and Bare
 * starts a QEMU process itself and steers it over its monitor. Both take their specification from
 * TinyMachine and have methods of the same names, which is all that the templates ask for. The
 * benchmarks follow the guest by its serial console: they type shell lines and wait for text to
 * appear in the output. A machine must be started before it is typed to, and stopped before it is
 * destroyed.
 */
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/MonitorConnection.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/TinyGuest.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <benchmark/benchmark.h>
#include <csignal>
#include <netinet/in.h>
#include <sys/prctl.h>
#include <thread>

// Machines that start, resume, read their disk and use the network, beside a QEMU that does no more than that.
namespace {

using namespace Platform;
using namespace Qt::StringLiterals;

constexpr int memoryGB = 4;
// A good part of the memory holds what can't be compressed.
const QString fillMemory =
    u"dd if=/dev/urandom of=/noise bs=1M count=16; for i in $(seq 96); do cat /noise; done >/big"_s;

struct TinyMachine {
    TinyMachine() {
        const TinyGuest& guest = TinyGuest::amd64();
        machine.architecture = VMArchitecture::x86_64QEMU;
        machine.bundlePath = folder.path();
        machine.cpuCount = 1;
        machine.memoryGB = memoryGB;
        machine.bootMode = VMBootMode::directLinuxKernel;
        machine.linuxKernelPath = guest.kernel;
        machine.linuxInitrdPath = guest.initialRAMDisk;
        machine.linuxKernelCmdline = guest.commandLine;
        QFile disk(machine.diskImagePath());
        // 64 MiB, exactly what one turn of SmallDiskReads covers. resize() sets the length without
        // writing data.
        if (!disk.open(QFile::WriteOnly) || !disk.resize(64 << 20)) qFatal("no disk");
    }

    // As a member of the base it is destroyed after the controller or process of the derived
    // struct, which use files in it.
    QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
};

struct Ours : TinyMachine {
    void start() { await(controller.start(machine, {})); }
    QString output() const { return controller.serialOutput(machine.id); }
    void type(const QString& line) { controller.sendSerialLine(machine.id, line); }
    void save() { await(controller.hibernate(machine.id)); }
    // After hibernate() the same start() brings the saved machine back, so there is no separate
    // call.
    void resume() { start(); }
    void stop() { await(controller.forceStop(machine.id)); }

    VMRuntimeController controller;
};

// The same hardware, with the plainest of what may stand behind it.
struct Bare : TinyMachine {
    void start(const QStringList& more = {}) {
        // Output from before a save mustn't answer a wait after the resume.
        text.clear();
        const QString monitorPath = folder.filePath(u"monitor"_s);
        const auto configuration =
            VZConfigurationBuilder::buildConfiguration(machine, {.serialConsole = SerialConsole()});
        QStringList arguments = MachineArguments(configuration, {}).hardware();
        // The hardware arguments refer to their back ends by id, so the names console, network,
        // audio, memory and disk0 here must match them. The memory's size must agree with the
        // specification, hence the shared constant.
        arguments << QProcess::splitCommand(
                         u"-display none -chardev stdio,id=console -netdev user,id=network "
                         u"-audiodev none,id=audio -object memory-backend-ram,id=memory,size=%1G"_s.arg(memoryGB))
                  << u"-drive"_s << u"if=none,id=disk0,format=raw,file="_s + machine.diskImagePath() << u"-kernel"_s
                  << *machine.linuxKernelPath << u"-initrd"_s << *machine.linuxInitrdPath << u"-append"_s
                  << configuration.kernel->commandLine << u"-qmp"_s << u"unix:%1,server=on,wait=off"_s.arg(monitorPath);
        // Runs in the child before QEMU does, and has the kernel kill it if the benchmark dies
        // without calling stop().
        process.setChildProcessModifier([] { ::prctl(PR_SET_PDEATHSIG, SIGKILL); });
        process.start(QEMUPackages::program(configuration.architecture), arguments + more);
        monitor = await(MonitorConnection::open(monitorPath));
    }
    // Reading empties the process's buffer, so the text is collected. Words that arrive in two
    // pieces are still found that way.
    QString output() { return text += QString::fromUtf8(process.readAllStandardOutput()); }
    void type(const QString& line) { process.write((line + u'\n').toUtf8()); }
    void save() {
        const auto is = [&](const QString& state) {
            return command(u"query-migrate"_s)[u"status"].toString() == state;
        };
        // 2 to the power of 40 bytes a second in effect lifts QEMU's own limit, which would
        // otherwise set the time of the save.
        command(u"migrate-set-parameters"_s, {{u"max-bandwidth"_s, qint64(1) << 40}});
        command(u"migrate"_s, {{u"uri"_s, u"exec:cat >"_s + state}});
        while (!is(u"completed"_s)) QThread::msleep(5);
        QProcess::execute(u"sync"_s, {state}); // a memory isn't saved before it is on the disk
        stop();
    }
    void resume() {
        // With -incoming QEMU loads the saved state before the guest goes on, so this returns only
        // when the monitor reports it as running.
        start({u"-incoming"_s, u"exec:cat "_s + state});
        while (!command(u"query-status"_s)[u"running"].toBool()) QThread::msleep(2);
    }
    void stop() {
        monitor.reset();
        process.kill();
        // The next start uses the same disk and monitor path, so the old process must be gone
        // first.
        process.waitForFinished();
    }
    QJsonObject command(const QString& name, const QJsonObject& arguments = {}) {
        // The answer arrives through this thread's event loop, so the loop has to turn while
        // waiting. WaitForMoreEvents lets it sleep in between.
        auto answer = monitor->execute(name, arguments);
        while (!answer.isFinished()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return answer.result().toObject();
    }

    const QString state = folder.filePath(u"state"_s);
    QProcess process;
    QString text;
    std::unique_ptr<MonitorConnection> monitor;
};

template<class Machine> void StartToFirstSerialByte(benchmark::State& state) {
    TinyGuest::amd64();
    for (auto _ : state) {
        state.PauseTiming();
        // Built while the clock stands, so the folder and the disk file don't count as part of the
        // start.
        Machine machine;
        state.ResumeTiming();
        machine.start();
        if (!eventually([&] { return !machine.output().isEmpty(); }, 120)) state.SkipWithError("no output");
        state.PauseTiming();
        machine.stop();
        state.ResumeTiming();
    }
}

template<class Machine> void SaveAndResume(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;
    Machine machine;
    machine.start();
    // The shell drops the empty quotes, so the command prints "filled", while the echo of the
    // typed line still reads "fil''led". The wait thus ends when the 96 copies of 16 MiB, 1,536
    // MiB in all, are written, and not as soon as the line is typed.
    machine.type(fillMemory + u"; echo fil''led"_s);
    if (!eventually([&] { return machine.output().contains(u"filled"_s); }, 300)) state.SkipWithError("no guest");
    Seconds saving{0};
    for (auto _ : state) {
        const auto start = Clock::now();
        machine.save();
        const auto saved = Clock::now();
        machine.resume();
        // The benchmark's time is the resume alone. The save is summed separately and shown as an
        // average: 6 s over three turns give a save_ms of 2000.
        state.SetIterationTime(Seconds(Clock::now() - saved).count());
        saving += saved - start;
    }
    state.counters["save_ms"] = benchmark::Counter(1000 * saving.count(), benchmark::Counter::kAvgIterations);
    machine.stop();
}

// Returns once the guest has run the line.
void run(auto& machine, const QString& line) {
    static int count = 0;
    const auto says = [&](const QString& text) {
        if (!eventually([&] { return machine.output().contains(text); }, 300)) qFatal("no guest");
    };
    says(u"/ # "_s); // what is typed before is lost
    // A new number for each call keeps the output of earlier lines from answering this wait, and
    // the full stop keeps "round 1." from being found in "round 10.". The quotes in the middle
    // hide the typed line itself from the search.
    machine.type(line + u"; echo rou''nd %1."_s.arg(++count));
    says(u"round %1."_s.arg(count));
}

// What a guest's programs do as they start. The host has all of it in its cache.
template<class Machine> void SmallDiskReads(benchmark::State& state) {
    Machine machine;
    machine.start();
    // Without read-ahead the guest asks for just the 4 KiB blocks that dd reads, instead of
    // fetching larger pieces early.
    run(machine, u"echo 0 >/sys/block/vda/queue/read_ahead_kb"_s);
    for (auto _ : state)
        run(machine,
            u"echo 3 >/proc/sys/vm/drop_caches; for i in 0 1 2 3; do dd if=/dev/vda of=/dev/null bs=4k count=4096 "
            "skip=$((i * 4096)) & done; wait"_s);
    // Four dd processes read 4,096 blocks each, so a turn is 16,384 reads. Their skips of 0,
    // 4,096, 8,192 and 12,288 blocks give each its own quarter of the disk, and the guest's cache
    // is dropped first so that the reads reach the device.
    state.SetItemsProcessed(state.iterations() * 4 * 4096);
    machine.stop();
}

// Between a guest and this computer, through the user network.
enum Way { toGuest, fromGuest };
template<class Machine, Way way> void Network(benchmark::State& state) {
    // 33,554,432 bytes, the same as the 512 blocks of 64 KiB that the guest's dd sends. The two
    // must be changed together.
    constexpr qint64 size = 32 << 20;
    const Descriptor server(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // The port is left at 0, so the system picks a free one, and getsockname() below writes it
    // back into this address.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    if (::bind(server.get(), reinterpret_cast<sockaddr*>(&address), length) != 0 || ::listen(server.get(), 1) != 0 ||
        ::getsockname(server.get(), reinterpret_cast<sockaddr*>(&address), &length) != 0)
        qFatal("no server");
    qint64 moved = 0;
    // Serves one connection after another until accept4() fails, which the shutdown() at the end
    // brings about. A part of 0 or less ends a connection early. The thread is joined when the
    // function returns, before the descriptor and the counter it uses are gone.
    const std::jthread peer([&] {
        std::vector<char> bytes(1 << 20);
        for (int guest; (guest = ::accept4(server.get(), nullptr, nullptr, SOCK_CLOEXEC)) >= 0; ::close(guest))
            for (qint64 left = size, part = 1; left > 0 && part > 0; left -= part, moved += part)
                part = way == fromGuest ? ::recv(guest, bytes.data(), bytes.size(), 0)
                                        : ::send(guest, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    });
    Machine machine;
    machine.start();
    const QString connection = u"nc 10.0.2.2 %1"_s.arg(ntohs(address.sin_port));
    for (auto _ : state)
        run(machine,
            way == fromGuest ? u"dd if=/dev/zero bs=64k count=512 | "_s + connection : connection + u" >/dev/null"_s);
    machine.stop();
    ::shutdown(server.get(), SHUT_RDWR); // ends its thread
    // A line can finish in the guest although its connection failed, so the bytes are checked as
    // well: three turns must have moved 100,663,296.
    if (moved != state.iterations() * size) state.SkipWithError("not all has arrived");
    state.SetBytesProcessed(moved);
}

// Much of the work happens in the QEMU process, whose processor time isn't counted here, so these
// go by the wall clock.
BENCHMARK(StartToFirstSerialByte<Ours>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(StartToFirstSerialByte<Bare>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(SaveAndResume<Ours>)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);
BENCHMARK(SaveAndResume<Bare>)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);
BENCHMARK(SmallDiskReads<Ours>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(SmallDiskReads<Bare>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(Network<Ours, toGuest>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(Network<Bare, toGuest>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(Network<Ours, fromGuest>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(Network<Bare, fromGuest>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

} // namespace

#include "Platform/Virtualization/MonitorConnection.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/TinyGuest.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include <benchmark/benchmark.h>
#include <csignal>
#include <sys/prctl.h>

// Starting and resuming machines, beside a QEMU that does no more than that.
namespace {

using namespace Platform;
using namespace Qt::StringLiterals;

constexpr int memoryGB = 4;
// A good part of the memory holds what can't be compressed.
const QString fillMemory =
    u"dd if=/dev/urandom of=/noise bs=1M count=16; for i in $(seq 96); do cat /noise; done >/big"_s;

struct Ours {
    Ours() {
        const TinyGuest& guest = TinyGuest::arm64();
        machine.bundlePath = folder.path();
        machine.cpuCount = 1;
        machine.memoryGB = memoryGB;
        machine.bootMode = VMBootMode::directLinuxKernel;
        machine.linuxKernelPath = guest.kernel;
        machine.linuxInitrdPath = guest.initialRAMDisk;
        machine.linuxKernelCmdline = guest.commandLine;
        QFile disk(machine.diskImagePath());
        if (!disk.open(QFile::WriteOnly) || !disk.resize(64 << 20)) qFatal("no disk");
    }
    void start() { await(controller.start(machine, {})); }
    QString output() const { return controller.serialOutput(machine.id); }
    void type(const QString& line) { controller.sendSerialLine(machine.id, line); }
    void save() { await(controller.hibernate(machine.id)); }
    void resume() { start(); }
    void stop() { await(controller.forceStop(machine.id)); }

    QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    VMRuntimeController controller;
};

struct Bare {
    void start(const QStringList& more = {}) {
        const TinyGuest& guest = TinyGuest::arm64();
        text.clear();
        const QString monitorPath = folder.filePath(u"monitor"_s);
        QStringList arguments{u"-nodefaults"_s,
                              u"-display"_s,
                              u"none"_s,
                              u"-M"_s,
                              u"virt,gic-version=3"_s,
                              u"-cpu"_s,
                              u"cortex-a76"_s,
                              u"-m"_s,
                              u"%1G"_s.arg(memoryGB),
                              u"-kernel"_s,
                              guest.kernel,
                              u"-initrd"_s,
                              guest.initialRAMDisk,
                              u"-append"_s,
                              guest.commandLine,
                              u"-chardev"_s,
                              u"stdio,id=console"_s,
                              u"-device"_s,
                              u"virtio-serial-pci"_s,
                              u"-device"_s,
                              u"virtconsole,chardev=console"_s,
                              u"-device"_s,
                              u"virtio-net-pci,netdev=net"_s,
                              u"-netdev"_s,
                              u"user,id=net"_s,
                              u"-qmp"_s,
                              u"unix:%1,server=on,wait=off"_s.arg(monitorPath)};
        process.setChildProcessModifier([] { ::prctl(PR_SET_PDEATHSIG, SIGKILL); });
        process.start(u"qemu-system-aarch64"_s, arguments + more);
        monitor = await(MonitorConnection::open(monitorPath));
    }
    QString output() { return text += QString::fromUtf8(process.readAllStandardOutput()); }
    void type(const QString& line) { process.write((line + u'\n').toUtf8()); }
    void save() {
        const auto is = [&](const QString& state) {
            return command(u"query-migrate"_s)[u"status"].toString() == state;
        };
        command(u"migrate-set-parameters"_s, {{u"max-bandwidth"_s, qint64(1) << 40}});
        command(u"migrate"_s, {{u"uri"_s, u"exec:cat >"_s + state}});
        while (!is(u"completed"_s)) QThread::msleep(5);
        stop();
    }
    void resume() {
        start({u"-incoming"_s, u"exec:cat "_s + state});
        while (!command(u"query-status"_s)[u"running"].toBool()) QThread::msleep(2);
    }
    void stop() {
        monitor.reset();
        process.kill();
        process.waitForFinished();
    }
    QJsonObject command(const QString& name, const QJsonObject& arguments = {}) {
        auto answer = monitor->execute(name, arguments);
        while (!answer.isFinished()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return answer.result().toObject();
    }

    QTemporaryDir folder;
    const QString state = folder.filePath(u"state"_s);
    QProcess process;
    QString text;
    std::unique_ptr<MonitorConnection> monitor;
};

template<class Machine> void StartToFirstSerialByte(benchmark::State& state) {
    TinyGuest::arm64();
    for (auto _ : state) {
        state.PauseTiming();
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
    machine.type(fillMemory + u"; echo fil''led"_s);
    if (!eventually([&] { return machine.output().contains(u"filled"_s); }, 300)) state.SkipWithError("no guest");
    Seconds saving{0};
    for (auto _ : state) {
        const auto start = Clock::now();
        machine.save();
        const auto saved = Clock::now();
        machine.resume();
        state.SetIterationTime(Seconds(Clock::now() - saved).count());
        saving += saved - start;
    }
    state.counters["save_ms"] = benchmark::Counter(1000 * saving.count(), benchmark::Counter::kAvgIterations);
    machine.stop();
}

BENCHMARK(StartToFirstSerialByte<Ours>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(StartToFirstSerialByte<Bare>)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);
BENCHMARK(SaveAndResume<Ours>)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);
BENCHMARK(SaveAndResume<Bare>)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);

} // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}

#include "Tests/Support/ScriptedDesktop.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <QAbstractEventDispatcher>
#include <benchmark/benchmark.h>
#include <sys/resource.h>

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

namespace {

// A studio with 200 machines, whose disks hold a little.
struct Studio {
    explicit Studio(int count = 200) {
        VMStore::PersistedState state;
        state.settings.vmStorageRootPath = folder.filePath("VMs");
        state.settings.imagesCacheDirectory = folder.filePath("Images");
        for (int i = 0; i < count; ++i) {
            VMManagerService::CreationRequest request(VMGuestOS::linux);
            request.name = QStringLiteral("Machine %1").arg(i);
            state.machines.append(
                VMManagerService::createMachine(request, state.settings.vmStorageRootPath,
                                                {.maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 8ull << 30}));
        }
        store.save(state);
    }
    ~Studio() { Platform::blockingPool().waitForDone(); } // what still runs writes into the folder
    QTemporaryDir folder;
    VMStore store{folder.filePath("App")};
    ScriptedDesktop desktop;
};

// The longest time for which the main thread didn't listen.
class Stall {
public:
    Stall() {
        auto* loop = QAbstractEventDispatcher::instance();
        QObject::connect(loop, &QAbstractEventDispatcher::awake, &m_context, [this] { m_awake = Clock::now(); });
        QObject::connect(loop, &QAbstractEventDispatcher::aboutToBlock, &m_context, [this] { end(); });
    }
    void end() { longest = std::max(longest, Milliseconds(Clock::now() - std::exchange(m_awake, Clock::now()))); }
    Milliseconds longest{0};

private:
    QObject m_context;
    Clock::time_point m_awake = Clock::now();
};

void settle(std::chrono::milliseconds time) {
    QEventLoop loop;
    QTimer::singleShot(time, &loop, &QEventLoop::quit);
    loop.exec();
}

void Construction(benchmark::State& state) {
    Studio studio;
    for (auto _ : state) {
        VMStudioViewModel model(studio.store, studio.desktop);
        state.PauseTiming();
        settle(std::chrono::milliseconds(50));
        state.ResumeTiming();
    }
}
BENCHMARK(Construction)->Unit(benchmark::kMillisecond);

// What a person notices while something goes on: a frame takes 16 ms.
void LongestStall(benchmark::State& state) {
    Studio studio;
    VMStudioViewModel model(studio.store, studio.desktop);
    settle(std::chrono::milliseconds(500));
    const QUuid id = model.machines->first().id;
    for (auto _ : state) {
        Stall stall;
        const auto measure = [&](const char* name, const std::function<void()>& operation) {
            Stall stall;
            operation();
            do settle(std::chrono::milliseconds(200));
            while (*model.isBusy);
            state.counters[name] = stall.longest.count();
        };
        measure("poll_ms", [&] { Platform::spawn(model.poll()); });
        measure("rename_ms", [&] { model.renameMachine(id, QUuid::createUuid().toString()); });
        measure("refresh_ms", [&] {
            model.refreshDiskAndHibernationCache();
            model.refreshHostCapabilities();
            model.refreshCachedImages();
        });
        measure("compact_ms", [&] { model.compactAllStoppedMachines(); });
        measure("state_ms", [&] { model.runtimeController.onStatusChange(id, {.state = VMRunState::running}); });
    }
}
BENCHMARK(LongestStall)->Unit(benchmark::kMillisecond)->Iterations(1);

// Five guests write 20 times a second. One console is open.
void SerialText(benchmark::State& state) {
    Studio studio(5);
    VMStudioViewModel model(studio.store, studio.desktop);
    QList<QUuid> ids;
    for (const auto& machine : *model.machines) ids += machine.id;
    int woken = 0, others = 0;
    const Platform::Observation console([&] { woken += !model.serialBuffers.value(ids[0]).isNull(); });
    const Platform::Observation list([&] {
        for (const auto& machine : *model.machines) others += int(model.status(machine.id).state) >= 0;
    });
    const int before = others;
    QString text(120'000, u'x');
    int updates = 0;
    for (auto _ : state) {
        text[updates % text.size()] = QChar(u'a' + updates % 26);
        model.runtimeController.onSerialOutput(ids[updates++ % 5], text);
        QCoreApplication::processEvents();
    }
    state.counters["woken_per_update"] = double(woken) / updates;
    state.counters["others_woken"] = others - before;
}
BENCHMARK(SerialText)->Unit(benchmark::kMicrosecond);

// What nobody looks at costs nothing: a minute of it, told as an hour.
void IdleHour(benchmark::State& state) {
    Studio studio;
    VMStudioViewModel model(studio.store, studio.desktop);
    settle(std::chrono::seconds(3));
    int notifications = 0;
    const Platform::Observation everything([&] {
        ++notifications;
        *model.machines, *model.settings, *model.hostCapabilities, *model.hostPower, *model.ramUsageHistory;
        model.runtimeStatuses.all(), model.cachedAllocatedDiskBytes.all(), model.hibernatedVMIDs.all();
    });
    const auto wakeUps = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_nvcsw;
    };
    for (auto _ : state) {
        const long before = wakeUps();
        settle(std::chrono::seconds(60));
        state.counters["wake_ups"] = 60.0 * double(wakeUps() - before);
        state.counters["notifications"] = 60.0 * (notifications - 1);
    }
}
BENCHMARK(IdleHour)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    for (const char* variable : {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
        qputenv(variable, home.path().toLocal8Bit());
    QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}

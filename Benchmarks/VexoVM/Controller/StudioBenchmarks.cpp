/*
 * Measures the studio's controller without its window: how long it takes to build, how long
 * operations keep the main thread from listening, and how much it does for serial text and when
 * idle. Studio saves machines into a temporary store, from which each benchmark builds its own
 * view model. Stall calls the main thread from another thread all the while and keeps the longest
 * wait for an answer. It needs the main thread's event loop to turn, which settle and await see
 * to, and its result is read before it is destroyed.
 */
#include "Tests/Support/Await.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/Support/TinyGuest.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/SmartGuard/VMStudioSmartGuard.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <benchmark/benchmark.h>
#include <future>
#include <sys/resource.h>

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

namespace {

// A studio with many machines, the first of which can run.
struct Studio {
    // The count must be at least 1, as the first machine is changed below. That one boots a tiny
    // kernel directly and needs no installed disk, and the others are there for their number.
    explicit Studio(int count = 200) {
        VMStore::PersistedState state;
        state.settings.vmStorageRootPath = folder.filePath("VMs");
        state.settings.imagesCacheDirectory = folder.filePath("Images");
        for (int i = 0; i < count; ++i) {
            VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
            request.name = QStringLiteral("Machine %1").arg(i);
            state.machines.append(
                VMManagerService::createMachine(request, state.settings.vmStorageRootPath,
                                                {.maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 8ull << 30}));
        }
        const TinyGuest& guest = TinyGuest::arm64();
        auto& first = state.machines[0];
        first.memoryGB = first.cpuCount = 1;
        first.headlessByDefault = true;
        first.bootMode = VMBootMode::directLinuxKernel;
        first.linuxKernelPath = guest.kernel;
        first.linuxInitrdPath = guest.initialRAMDisk;
        first.linuxKernelCmdline = guest.commandLine;
        store.save(state);
    }
    ~Studio() { Platform::blockingPool().waitForDone(); } // what still runs writes into the folder
    // Declared first and so removed last, after the store that lies in it. A model must be
    // declared after its Studio, so that it is gone before either.
    QTemporaryDir folder;
    VMStore store{folder.filePath("App")};
    ScriptedDesktop desktop;
};

// The longest time for which the main thread didn't listen, as another thread sees it that calls all the time.
class Stall {
public:
    // Asks for the stop, and the thread's own destructor then joins it. This runs on the main
    // thread, which can't answer calls meanwhile.
    ~Stall() { m_caller.request_stop(); }
    // Written by the calling thread alone, so a load and a store are enough, and read by the main
    // thread. It stands before the thread, which uses it from its first call.
    std::atomic<double> longest = 0; // milliseconds

private:
    std::jthread m_caller{[this](std::stop_token stop) {
        while (!stop.stop_requested()) {
            // Shared with the call, which may still be queued when this thread stops. The main
            // thread then sets a promise that must not be gone.
            const auto heard = std::make_shared<std::promise<void>>();
            const auto called = Clock::now();
            Platform::onMainThread([heard] { heard->set_value(); });
            auto answer = heard->get_future();
            // Waits in steps of 1 ms to see a stop. A plain wait would hang for good in the
            // destructor, where the main thread waits for this one. An answer ends the step at
            // once, so times aren't rounded to it.
            while (answer.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
                if (stop.stop_requested()) return;
            longest = std::max(longest.load(), Milliseconds(Clock::now() - called).count());
            std::this_thread::sleep_for(std::chrono::microseconds(500));
        }
    }};
};

// Lets time pass with the event loop running. A sleep would itself be a stall, and would hold up
// what has been queued.
void settle(std::chrono::milliseconds time) {
    QEventLoop loop;
    QTimer::singleShot(time, &loop, &QEventLoop::quit);
    loop.exec();
}

void Construction(benchmark::State& state) {
    Studio studio;
    for (auto _ : state) {
        VMStudioViewModel model(studio.store, studio.desktop);
        // What the constructor has set going may finish here, unmeasured. The model's destruction
        // comes after the resume and is counted.
        state.PauseTiming();
        settle(std::chrono::milliseconds(50));
        state.ResumeTiming();
    }
}
BENCHMARK(Construction)->Unit(benchmark::kMillisecond);

// Overwrites from the start and doesn't truncate, so a larger disk keeps its size. It writes whole
// pieces of 1 MiB, so 1.5 MiB would become 2. The bytes are random, so that compression or the
// skipping of empty blocks can't spare the work.
void fill(const QString& path, qint64 size) {
    QFile file(path);
    QByteArray bytes(1 << 20, Qt::Uninitialized);
    if (!file.open(QFile::ReadWrite)) qFatal("%s", qPrintable(path));
    for (qint64 done = 0; done < size; done += bytes.size()) {
        QRandomGenerator::global()->fillRange(reinterpret_cast<quint32*>(bytes.data()), bytes.size() / 4);
        file.write(bytes);
    }
}

// What a person notices while something goes on: a frame takes 16 ms.
void LongestStall(benchmark::State& state) {
    Studio studio;
    VMStudioViewModel model(studio.store, studio.desktop);
    // The work of the start is over by then, and doesn't count for the first operation.
    settle(std::chrono::milliseconds(500));
    const QUuid id = model.machines->first().id;
    for (auto _ : state) {
        const auto measure = [&](const char* name, const std::function<void()>& operation) {
            Stall stall;
            operation();
            // At least 200 ms, even when nothing is busy yet: some operations are just set going
            // and return at once. A stall is also noted only once the main thread answers again,
            // which it does here.
            do settle(std::chrono::milliseconds(200));
            while (*model.isBusy);
            state.counters[name] = stall.longest.load();
        };
        measure("poll_ms", [&] { Platform::spawn(model.poll()); });
        measure("rename_ms", [&] { Platform::spawn(model.renameMachine(id, QUuid::createUuid().toString())); });
        measure("refresh_ms", [&] {
            model.refreshDiskAndHibernationCache();
            model.refreshHostCapabilities();
            model.images().refreshCachedImages();
        });
        // The order matters from here on: each step leaves the machine as the next one needs it.
        // It is started, hibernated, kept in a snapshot, resumed and stopped before its disks are
        // changed.
        measure("compact_ms", [&] { await(model.disks().compactAllStoppedMachines()); });
        measure("start_ms", [&] { await(model.startMachine(id)); });
        measure("hibernate_ms", [&] { await(model.hibernateMachine(id)); });
        measure("snapshot_ms", [&] { await(model.snapshots().createSnapshot(id, QStringLiteral("one"), {})); });
        measure("resume_ms", [&] { await(model.startMachine(id)); });
        measure("stop_ms", [&] { await(model.forceStop(id)); });

        // A gigabyte of real data, so that the copying that follows has something to do.
        fill(model.machine(id)->diskImagePath(), 1 << 30);
        VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
        measure("create_ms", [&] { await(model.createMachine(request, {})); });
        measure("clone_ms", [&] { await(model.cloneMachine(id)); });
        // The steps below go on with the same id, so they rely on another machine, made just now,
        // standing first in the list.
        measure("delete_ms", [&] { await(model.deleteMachine(model.machines->first().id)); });
        measure("expand_ms", [&] { await(model.disks().expandPrimaryDisk(id, 8)); });
        measure("add_disk_ms", [&] { await(model.disks().addSecondaryDisk(id, {}, 64)); });
        measure("remove_disk_ms",
                [&] { await(model.disks().removeSecondaryDisk(model.machine(id)->extraDisks[0].id, id)); });
        // Uses the snapshot made above, and the step after it deletes that one. Neither would find
        // any if the order were changed.
        measure("rollback_ms",
                [&] { await(model.snapshots().restoreSnapshot(model.machine(id)->snapshots[0].id, id)); });
        measure("delete_snapshot_ms",
                [&] { await(model.snapshots().deleteSnapshot(model.machine(id)->snapshots[0].id, id)); });
        // The rollback may have taken the data away again, and the export should have a full
        // gigabyte to pack.
        fill(model.machine(id)->diskImagePath(), 1 << 30);
        studio.desktop.targets = {studio.folder.filePath("machine.vexovm.tar.gz")};
        measure("export_ms", [&] { await(model.disks().exportPortableArchive(id)); });
        // An operation that fails early would look like a very short stall, so any reported
        // problem spoils the result.
        for (const VMNews& news : model.news.all())
            if (news.kind == VMNews::problem) state.SkipWithError(qPrintable(news.text));
    }
}
BENCHMARK(LongestStall)->Unit(benchmark::kMillisecond)->Iterations(1);

// The longest stalls of the main thread, and of a guest that writes all the time, while 5 GiB are copied behind it.
void AutomaticSnapshot(benchmark::State& state) {
    Studio studio(1);
    VMStudioViewModel model(studio.store, studio.desktop);
    const QUuid id = model.machines->first().id;
    model.updateMachine(id, [](VMMachineSpec& machine) {
        // The tiny guest can't do for this one: commands must run inside, so a system with SSH
        // takes its place.
        SshGuest::arm64().installLight(machine);
        machine.smartGuardIntervalMinutes = 60;
    });
    const QString disk = model.machine(id)->diskImagePath();
    // The path is handed over as $0, so that no character in it is read by the shell. The data is
    // appended, which leaves the installed system at the front as it is.
    runCommand("sh", {"-c", "head -c 4600M /dev/urandom >>\"$0\"; sync \"$0\"", disk});
    await(model.startMachine(id));
    const auto inGuest = [&](const QString& line) {
        return model.guests().runInGuest(id, {.text = line, .patience = std::chrono::seconds(120)});
    };
    // Each write of 4 KiB must reach the disk before the next, so the longest one tells how long
    // the guest's disk stood still, in milliseconds. The old stop file goes first, or a second
    // measurement would end at once.
    const QString writeUntilTold = R"sh(rm -f stop; python3 -c "
import os, time
file, longest = os.open('load', os.O_WRONLY | os.O_CREAT | os.O_SYNC), 0
while not os.path.exists('stop'):
    before = time.time(); os.pwrite(file, b'x' * 4096, 0); longest = max(longest, time.time() - before)
print(longest * 1000)")sh";
    // The writer runs for 5 seconds before the main thread is watched, so that its start isn't
    // mistaken for a stall. The stall is read before the writer is told to stop, and its own
    // figure comes when it has ended.
    const auto measure = [&](const std::string& name, const std::function<void()>& meanwhile) {
        auto writing = inGuest(writeUntilTold);
        settle(std::chrono::seconds(5));
        Stall stall;
        meanwhile();
        state.counters[name + "_main_ms"] = stall.longest.load();
        await(inGuest("touch stop"));
        state.counters[name + "_guest_ms"] = await(std::move(writing)).standardOutput.toDouble();
    };
    // Waits until the guest takes commands, so that its boot doesn't spoil the figures without a
    // snapshot.
    await(inGuest("true"));
    measure("without", [] { settle(std::chrono::seconds(10)); });
    for (auto _ : state)
        measure("with", [&] {
            // A day ahead is 1,440 minutes against an interval of 60, so a snapshot is due without
            // any waiting.
            await(model.smartGuard().evaluateSmartGuardSnapshotsIfDue(QDateTime::currentDateTime().addDays(1)));
        });
    if (model.machine(id)->snapshots.isEmpty()) state.SkipWithError("no snapshot");
}
BENCHMARK(AutomaticSnapshot)->Unit(benchmark::kSecond)->Iterations(1);

// Five guests write 20 times a second. One console is open.
void SerialText(benchmark::State& state) {
    Studio studio(5);
    VMStudioViewModel model(studio.store, studio.desktop);
    QList<QUuid> ids;
    for (const auto& machine : *model.machines) ids += machine.id;
    int woken = 0, others = 0;
    // Reads the text of the first machine alone. Updates go round all five, so a console woken
    // just by its own gets about 0.2 per update.
    const Platform::Observation console([&] { woken += !model.serialBuffers.value(ids[0]).isNull(); });
    // Reads the state of each machine, as a list would, and none of the texts. One run adds up to
    // 5, so the counter isn't the number of runs.
    const Platform::Observation list([&] {
        for (const auto& machine : *model.machines) others += int(model.status(machine.id).state) >= 0;
    });
    const int before = others;
    QString text(120'000, u'x');
    int updates = 0;
    for (auto _ : state) {
        // One letter changes in each round, so that a machine's new text differs from its last:
        // update 27 writes a b at place 27.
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
    // Reading a value is what ties the observation to it, so the results can be dropped. A value
    // not read here would change unnoticed.
    const Platform::Observation everything([&] {
        ++notifications;
        *model.machines, *model.settings, *model.hostCapabilities, *model.hostPower, *model.ramUsageHistory;
        model.runningCount(), model.cachedAllocatedDiskBytes.all(), model.runStates.savedMemories();
    });
    const auto wakeUps = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        // Counts how often the process gave up the processor to wait, on all its threads. The wait
        // of settle itself is in it.
        return usage.ru_nvcsw;
    };
    for (auto _ : state) {
        const long before = wakeUps();
        settle(std::chrono::seconds(60));
        state.counters["wake_ups"] = 60.0 * double(wakeUps() - before);
        // The observation runs once when it is made, and that run isn't a change. The count isn't
        // set back between rounds, so this holds for one iteration.
        state.counters["notifications"] = 60.0 * (notifications - 1);
    }
}
BENCHMARK(IdleHour)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace

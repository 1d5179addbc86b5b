/*
 * Times saving, loading and persisting a large inventory through VMStore. The three benchmarks
 * share one state, which largeInventory() builds at its first call and hands out as const, and
 * each has a store in a temporary folder of its own.
 */
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

// 500 machines with 50 snapshots each.
namespace {

const VMStore::PersistedState& largeInventory() {
    // Static, so the 25,000 snapshots are made once per process and later calls only return the
    // reference.
    static const VMStore::PersistedState state = [] {
        VMStore::PersistedState state;
        for (int i = 0; i < 500; ++i) {
            auto machine = VMMachineSpec::forGuest(VMGuestOS::linux);
            machine.name = QStringLiteral("Machine %1").arg(i);
            machine.bundlePath = QStringLiteral("/home/user/VexoVMs/machine-%1").arg(i);
            for (int j = 0; j < 50; ++j)
                machine.snapshots.append({.id = QUuid::createUuid(),
                                          .name = QStringLiteral("Snapshot %1").arg(j),
                                          .createdAt = machine.createdAt,
                                          .diskCloneFilename = QStringLiteral("snap-%1-disk.img").arg(j)});
            state.machines.append(machine);
        }
        return state;
    }();
    return state;
}

void Save(benchmark::State& run) {
    QTemporaryDir folder;
    VMStore store(folder.path());
    for (auto _ : run) store.save(largeInventory());
}
BENCHMARK(Save)->Unit(benchmark::kMillisecond);

void Load(benchmark::State& run) {
    QTemporaryDir folder;
    VMStore store(folder.path());
    // Saved before the loop, so that each load() has the whole inventory to read.
    store.save(largeInventory());
    for (auto _ : run) benchmark::DoNotOptimize(store.load());
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond);

// What a change costs the main thread.
void Persist(benchmark::State& run) {
    QTemporaryDir folder;
    VMStore store(folder.path());
    // Counts only the time until persist() returns to its caller; the loop waits for nothing after
    // that.
    for (auto _ : run) store.persist(largeInventory());
}
BENCHMARK(Persist);

} // namespace

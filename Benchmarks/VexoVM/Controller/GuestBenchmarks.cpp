// What a person waits for with a real guest, beside the plainest way to the same end.
#include "Tests/Support/Await.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/SshGuest.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QElapsedTimer>
#include <benchmark/benchmark.h>

namespace {

using namespace Qt::StringLiterals;

// A studio with one machine, on whose disk a real Linux with SSH is installed. The machine is
// saved first, and the studio is then made from that store.
struct GuestsStudio {
    GuestsStudio() {
        VMStore::PersistedState state;
        state.settings.vmStorageRootPath = folder.filePath(u"VMs"_s);
        VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
        request.name = u"Guest"_s;
        state.machines = {VMManagerService::createMachine(
            request, state.settings.vmStorageRootPath, {.maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 8ull << 30})};
        guest.installLight(state.machines[0]);
        state.machines[0].headlessByDefault = true;
        store.save(state);
        studio = std::make_unique<VMStudioViewModel>(store, desktop);
    }
    // The studio goes first, then the work it left in the pool is waited for. Only after that do
    // the members go, and with them the folder such work may still use.
    ~GuestsStudio() {
        studio.reset();
        Platform::blockingPool().waitForDone();
    }
    QUuid id() const { return (*studio->machines)[0].id; }
    // A started machine isn't yet a usable one: this waits for its address and then for an answer
    // from the guest. False means that it can't be measured.
    bool start() const {
        await(studio->startMachine(id()));
        return eventually([&] { return studio->status(id()).guestIPAddress.has_value(); }) && guest.answers(id());
    }
    // Wall-clock time, so the work must block until it is really done.
    static double secondsOf(const std::function<void()>& work) {
        QElapsedTimer timer;
        timer.start();
        work();
        return double(timer.nsecsElapsed()) / 1e9;
    }

    const SshGuest& guest = SshGuest::amd64();
    QTemporaryDir folder;
    VMStore store{folder.filePath(u"App"_s)};
    ScriptedDesktop desktop;
    std::unique_ptr<VMStudioViewModel> studio;
};

void dropFolderOf5000Files(benchmark::State& state) {
    const GuestsStudio ground;
    if (!ground.start()) return state.SkipWithError("no guest");
    const QString many = ground.folder.filePath(u"many"_s);
    // 200,000 lines at 40 a file make 5,000 files. Suffixes of four letters leave room for 456,976
    // names.
    runCommand(u"sh"_s, {u"-c"_s, u"mkdir %1; seq 200000 | split -l 40 -a 4 - %1/"_s.arg(many)});
    // Found before the loop, so that the search for the address isn't counted against tar.
    const auto endpoint = await(Platform::GuestNetwork::reach(ground.id(), {}, 22));
    // The plain way to compare with. It reads no ssh settings of the user and writes no host key
    // into their files, so these don't sway the result. User and host are filled in by one call,
    // so that a percent sign in the first can't catch the second.
    const QString tar = u"tar c -C %1 many | ssh -p %2 -F none -o StrictHostKeyChecking=no -o LogLevel=error "
                        "-o UserKnownHostsFile=/dev/null %3@%4 tar x"_s.arg(ground.folder.path())
                            .arg(endpoint.port)
                            .arg(SshGuest::user, endpoint.host);
    for (auto _ : state) {
        // The counters are the result. The time of the round itself holds both ways and the
        // clearing up.
        state.counters["seconds"] = GuestsStudio::secondsOf(
            [&] { await(ground.studio->guests().transferDroppedFilesToGuest(ground.id(), {many})); });
        state.counters["tarSeconds"] = GuestsStudio::secondsOf([&] { runCommand(u"sh"_s, {u"-c"_s, tar}); });
        // Both copies go, so that the next round would write into an empty place again, and sync
        // keeps the deletion from lingering on as disk work.
        ground.guest.run(ground.id(), u"rm -r Downloads many; sync"_s);
    }
    await(ground.studio->forceStop(ground.id()));
}

// Compares the studio's shutdown with the bare request to the runtime controller. Either way ends
// with the machine off, so it is started anew before each, outside the measured seconds.
void shutDown(benchmark::State& state) {
    const GuestsStudio ground;
    const QUuid id = ground.id();
    // A request that has returned says nothing of the guest being off, so the clock runs on until
    // the studio says so.
    const auto untilOff = [&] { await(ground.studio->hasShutDown(id)); };
    for (auto _ : state) {
        if (!ground.start()) return state.SkipWithError("no guest");
        state.counters["seconds"] = GuestsStudio::secondsOf([&] {
            await(ground.studio->gracefulShutdown(id));
            untilOff();
        });
        if (!ground.start()) return state.SkipWithError("no guest");
        state.counters["powerButtonSeconds"] = GuestsStudio::secondsOf([&] {
            await(ground.studio->runtimeController.requestGracefulShutdown(id));
            untilOff();
        });
    }
}

// The counters are assigned and not summed, so of several rounds just the last would be seen.
BENCHMARK(dropFolderOf5000Files)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(shutDown)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

/*
 * Boots small guests in QEMU and checks that one which is silent, slow, full or half shut down
 * neither holds up the others nor ends in a wrong state. SIGSTOP makes a QEMU silent and SIGCONT
 * lets it answer late; in between, operations are started but not awaited, and eventually() turns
 * to the state they should reach. Tests of a new launch save the store, destroy the view model and
 * build another on the same store. An open64 for the whole process lets one test choose the memory
 * figures that the studio reads.
 */
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/SignalQEMU.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <csignal>
#include <fcntl.h>
#include <sys/syscall.h>

// Null means the kernel's own file. The pointer is borrowed from the test that sets it, which has
// to reset it before its bytes go. It is atomic because the file may be opened on another thread.
static std::atomic<const char*> memoryFigures; // a file in place of the kernel's

// In place of the C library's.
extern "C" int open64(const char* path, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    // Callers pass a mode only with flags that can create a file. Reading the argument without
    // them would be undefined.
    const mode_t mode = __OPEN_NEEDS_MODE(flags) ? va_arg(rest, mode_t) : 0;
    va_end(rest);
    const char* figures = qstrcmp(path, "/proc/meminfo") == 0 ? memoryFigures.load() : nullptr;
    // Goes straight to the kernel, since a call to open64 would end up here again. AT_FDCWD
    // resolves relative paths as open does, and syscall sets errno and returns -1 on failure.
    return int(::syscall(SYS_openat, AT_FDCWD, figures ? figures : path, flags, mode));
}

namespace {

void makeTiny(VMMachineSpec& machine) {
    machine.headlessByDefault = true;
    TinyGuest::arm64().install(machine);
}

TEST(Guest, IsNotSaidToBeHibernatedWhenItIsNot) {
    TestStudio studio({"tiny"}, [](auto& state) { makeTiny(state.machines[0]); });
    studio.request(studio->startMachine(studio.id()));
    ASSERT_EQ(studio->status(studio.id()).state, VMRunState::running) << qPrintable(studio.error());
    // Something stands where the memory would go.
    ASSERT_TRUE(QDir().mkpath(studio.machine().savedStatePath() + "/x"));
    // The memory can't be written over a folder that has something in it. Hibernating therefore
    // fails, and the guest must end up off, with a notification that says so and not one of a
    // saved state.
    await(studio->shutdownAllForTermination(true));
    EXPECT_FALSE(facts(studio->status(studio.id()).state).isActive);
    ASSERT_EQ(studio.desktop.notifications.size(), 1);
    EXPECT_TRUE(studio.desktop.notifications[0].contains("forced off"));
}

TEST(Guest, ThatShutsDownSlowlyIsWaitedForWhileSomebodyIsThere) {
    TestStudio studio({"tiny"}, [](auto& state) { makeTiny(state.machines[0]); });
    studio.request(studio->startMachine(studio.id()));
    // One answer is used for each question, in this order: the first lets the wait go on, the
    // second ends it. That makes the two alerts below.
    studio.desktop.buttons = {"Keep Waiting", "Force Off"};
    await(studio->shutdownAllForTermination(false, true));
    ASSERT_EQ(studio.desktop.alerts.size(), 2);
    EXPECT_TRUE(studio.desktop.alerts[0].message.endsWith("tiny"));
    EXPECT_TRUE(studio.desktop.notifications.isEmpty()) << "it was their choice";
}

// Its QEMU is silent while a slow drive takes what it wrote, or for as long as the guest wants.
TEST(Guest, ThatIsSilentKeepsNoOtherFromBeingPausedForMemory) {
    TestStudio studio({"silent", "tiny"}, [](auto& state) {
        for (VMMachineSpec& machine : state.machines) makeTiny(machine);
        state.machines[0].memoryGB = 2;
    });
    ASSERT_TRUE(studio.request(studio->startMachine(studio.id()))) << qPrintable(studio.error());
    // The signal names no machine, so it is sent while the first one's QEMU is the only one up.
    ASSERT_TRUE(signalQEMU(SIGSTOP));
    Platform::spawn(studio->runtimeController.pause(studio.id())); // as a person would, who sees it take all
    ASSERT_TRUE(studio.request(studio->startMachine(studio.id(1)))) << qPrintable(studio.error());
    const QByteArray figures = QFile::encodeName(studio.folder.filePath("meminfo"));
    // Writes the figures in kB as the kernel does: 140 becomes 143360 kB and 90 becomes 92160 kB.
    // Swap is zero, so there is no other room to count on.
    const auto left = [&](int megabytes) {
        Platform::Files::replace(figures, "MemTotal: 8000000 kB\nMemAvailable: " + QByteArray::number(megabytes << 10) +
                                              " kB\nSwapTotal: 0 kB\nSwapFree: 0 kB\n");
    };
    left(140);
    memoryFigures = figures.constData();
    // Declared after the bytes, so it runs before they are destroyed and no later read meets a
    // dangling pointer.
    const auto ended = qScopeGuard([] { memoryFigures = nullptr; });
    // With 140 MB left the second guest has to stay up for the whole limit of 5. Only the fall to
    // 90 may pause it, although the pause of the first is still unanswered.
    EXPECT_FALSE(eventually([&] { return studio->status(studio.id(1)).state == VMRunState::paused; }, 5));
    left(90); // it was another one that took it
    EXPECT_TRUE(eventually([&] { return studio->status(studio.id(1)).state == VMRunState::paused; }));
    // The pause asked for above can't have been carried out, so the first must not be shown as
    // paused.
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::running);
}

TEST(Guest, ThatIsSilentKeepsNoOtherOutOfTheSSHConfiguration) {
    TestStudio studio({"silent", "tiny"}, [](auto& state) {
        for (VMMachineSpec& machine : state.machines) makeTiny(machine);
        // Off for the first start, so that its entry isn't written before its QEMU falls silent.
        state.settings.autoSyncSSHConfig = false;
    });
    const auto starts = [&](int i) {
        studio.request(studio->startMachine(studio.id(i)));
        return eventually([&] { return studio->status(studio.id(i)).guestIPAddress.has_value(); });
    };
    const auto hasEntry = [&](const char* name) {
        return eventually([&] { return studio->guests().syncedSSHAliases->contains(QLatin1String(name)); });
    };
    ASSERT_TRUE(starts(0)) << qPrintable(studio.error());
    ASSERT_TRUE(signalQEMU(SIGSTOP)); // before anybody has asked for the way to its SSH server
    // From here on the studio wants an entry for the first guest too, and gets no answer. The
    // entry of the second must not wait for it.
    studio->updateSettings([](VexoVMSettings& settings) { settings.autoSyncSSHConfig = true; });
    ASSERT_TRUE(starts(1)) << qPrintable(studio.error());
    EXPECT_TRUE(hasEntry("tiny.vexovm"));
    ASSERT_TRUE(signalQEMU(SIGCONT));
    EXPECT_TRUE(hasEntry("silent.vexovm")) << "it was only slow";
}

TEST(Guest, ThatIsSilentKeepsNoOtherFromComingToRest) {
    TestStudio studio({"silent", "tiny"}, [](auto& state) {
        for (VMMachineSpec& machine : state.machines) makeTiny(machine);
    });
    VMStudioStacks& stacks = studio->stackManager();
    const QUuid stack = studio.request(stacks.createStack("Lab", {}, {studio.id(0), studio.id(1)}, 0))->created;
    studio->work().hibernationPatience = std::chrono::seconds(1);
    // Asks for no particular state, as hibernating and stopping a stack need not end in the same
    // one.
    const auto isDown = [&](int i) { return !facts(studio->status(studio.id(i)).state).staysUp; };
    // Both ways of bringing all machines to rest go through the same steps. The second round
    // starts the machines again from where the first one left them.
    for (const std::function<Operation()>& rest : {std::function([&] { return studio->hibernateAllRunningMachines(); }),
                                                   {[&] { return stacks.stopStack(stack); }}}) {
        ASSERT_TRUE(studio.request(studio->startMachine(studio.id()))) << qPrintable(studio.error());
        ASSERT_TRUE(signalQEMU(SIGSTOP));
        ASSERT_TRUE(studio.request(studio->startMachine(studio.id(1)))) << qPrintable(studio.error());
        // The call sets the work going and the result is kept for later. Awaiting it here would
        // wait for a process that stands still until the SIGCONT below.
        Operation all = rest();
        EXPECT_TRUE(eventually([&] { return isDown(1); }));
        ASSERT_TRUE(signalQEMU(SIGCONT));
        EXPECT_TRUE(studio.request(std::move(all))) << qPrintable(studio.error()); // it was only slow
        EXPECT_TRUE(isDown(0));
    }
}

// Each press of its power button resumes it, and its next write halts it again.
TEST(Guest, ThatStandsStillForAFullDriveCanBeForcedOffByWhoQuits) {
    const SmallDrive drive(700);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const SshGuest& guest = SshGuest::amd64();
    TestStudio studio({"full"}, [&](auto& state) {
        state.machines[0].bundlePath = drive.path();
        guest.installLight(state.machines[0]);
    });
    const QUuid full = studio.id();
    // Goes past startMachine, which would first look at the room left on the drive and might ask
    // about it.
    await(studio->runtimeController.start(studio.machine(), {.headless = true}));
    // A guest with an SSH server boots far more than the tiny one, hence the longer limit.
    ASSERT_TRUE(eventually([&] { return studio->status(full).guestIPAddress.has_value(); }, 240));
    ASSERT_TRUE(guest.answers(full));
    // setsid -f detaches dd, so the SSH command returns while it writes. Random data can't be
    // stored as holes the way zeros could, and conv=fsync forces its 300 MB out to the disk, where
    // they hit the end of the drive.
    guest.run(full, "sudo setsid -f dd if=/dev/urandom of=/fill bs=1M count=300 conv=fsync >/dev/null 2>&1");
    ASSERT_TRUE(eventually([&] { return studio->status(full).state == VMRunState::paused; }));
    studio.desktop.buttons = {"Force Off"};
    await(studio->shutdownAllForTermination(true, true));
    // One answer has to be enough. If the guest's halting again after a press were taken for news,
    // the question would come back.
    EXPECT_EQ(studio.desktop.alerts.size(), 1);
}

TEST(Guest, StartsByItselfIsFoundAndWaitsForTheNextLaunch) {
    TestStudio studio({"locked", "tiny"}, [](auto& state) {
        // Both are to start with the app, but the first is locked and nobody can type a password
        // at a launch, so only the second comes up.
        for (auto& machine : state.machines) machine.autoStartOnAppLaunch = true;
        state.machines[0].isLocked = true;
        makeTiny(state.machines[1]);
        state.machines[1].portForwards = {
            {.id = QUuid::createUuid(), .label = "web", .hostPort = freePort(), .guestPort = 80}};
    });
    const QUuid tiny = studio.id(1);
    const auto state = [&] { return studio->status(tiny).state; };
    const auto says = [&](const QString& text) {
        return eventually([&] { return studio->serialBuffers.value(tiny).contains(text); });
    };
    ASSERT_TRUE(says("Ready at")) << qPrintable(studio.error());
    EXPECT_EQ(state(), VMRunState::running);
    EXPECT_EQ(studio->status(studio.id(0)).state, VMRunState::stopped);

    studio->updateMachine(tiny, [](VMMachineSpec& machine) { machine.pendingAutoGrowPartition = true; });
    EXPECT_TRUE(eventually([&] {
        // Asks for a poll itself in each round.
        await(studio->poll());
        return studio->status(tiny).guestIPAddress.has_value();
    })) << qPrintable(studio.error());
    // The address that the studio found has to be the one the guest printed. The "?" makes the
    // check fail if there is none.
    EXPECT_TRUE(
        studio->serialBuffers.value(tiny).contains("Ready at " + studio->status(tiny).guestIPAddress.value_or("?")));
    const auto forward = studio.machine(1).portForwards.first();
    EXPECT_TRUE(studio->portForwardMetrics.value(tiny).value(forward.id).isListening) << qPrintable(studio.error());
    // This guest has no SSH server.
    EXPECT_TRUE(studio->guests().guestExecLogs.value(tiny).isEmpty());
    // Unlike studio.request, this doesn't wait for the end, so the status can still be seen to say
    // "Growing".
    studio->request(studio->guests().growGuestRootPartition(tiny));
    EXPECT_TRUE(studio.status().startsWith("Growing")) << qPrintable(studio.status());
    EXPECT_TRUE(eventually([&] { return studio->guests().runningCommands.value(tiny) == 0; }));
    EXPECT_FALSE(studio.status().startsWith("Growing"));
    EXPECT_NE(studio.error(), "");

    // A shell variable lives nowhere but in the guest's memory. Getting it back later proves that
    // the memory was restored and the guest not booted afresh.
    studio->sendSerialLine(tiny, "remembered=this");
    await(studio->shutdownAllForTermination(true));
    EXPECT_EQ(state(), VMRunState::hibernated);
    EXPECT_TRUE(studio.desktop.notifications.isEmpty());
    EXPECT_TRUE(studio.machine(1).pendingAutoGrowPartition); // it never answered

    // Otherwise the next studio would start the machine at once and its hibernated state could be
    // missed.
    studio->updateMachine(tiny, [](VMMachineSpec& machine) { machine.autoStartOnAppLaunch = false; });
    studio.store.flush();
    // Reset first: a plain assignment would build the new view model while the old one still
    // lives, with both on the same store.
    studio.studio.reset();
    studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
    EXPECT_TRUE(eventually([&] { return state() == VMRunState::hibernated; }));
    studio.request(studio->startMachine(tiny));
    // The console may echo the typed line, but that holds "${remembered}" and not its value.
    // "still this" can only come from the shell that ran it.
    studio->sendSerialLine(tiny, "echo still ${remembered}");
    EXPECT_TRUE(says("still this")) << qPrintable(studio.error());
    studio.request(studio->forceStop(tiny));
    EXPECT_TRUE(eventually([&] { return state() == VMRunState::stopped; }));
    EXPECT_FALSE(studio->portForwardMetrics.contains(tiny));
}

// The computer was restarted while its guest was shutting down, which that ends first.
struct InItsOldShutdown : testing::Test {
    // Leaves a new studio with a machine whose saved memory is in the middle of a shutdown. A
    // failed ASSERT in here ends only this helper, not the test that called it.
    void restart(bool startsByItself) {
        studio.request(studio->startMachine(tiny));
        ASSERT_TRUE(eventually([&] { return studio->serialBuffers.value(tiny).contains("Ready at"); }));
        // False asks the guest to shut down. It doesn't get there in time and nobody is there to
        // be asked, so its memory is saved as it stands.
        await(studio->shutdownAllForTermination(false));
        ASSERT_EQ(studio->status(tiny).state, VMRunState::hibernated) << qPrintable(studio.error());
        studio->updateMachine(tiny, [=](VMMachineSpec& machine) { machine.autoStartOnAppLaunch = startsByItself; });
        studio.store.flush();
        studio.studio.reset();
        studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
    }

    // The studio has to be declared before tiny, which takes its id from it.
    TestStudio studio{{"tiny"}, [](auto& state) { makeTiny(state.machines[0]); }};
    const QUuid tiny = studio.id();
    const std::function<bool()> isUp = [this] { return studio->status(tiny).state == VMRunState::running; };
};

TEST_F(InItsOldShutdown, AMachineThatStartsByItselfIsUpAgainAfterIt) {
    restart(true);
    ASSERT_TRUE(eventually(isUp)) << qPrintable(studio.error());
    // Brings the resumed shutdown to its end.
    studio->sendSerialLine(tiny, "poweroff -f");
    // The fall has to be seen first, or the next line would be satisfied by the run that is about
    // to end.
    ASSERT_TRUE(eventually([&] { return !isUp(); }));
    EXPECT_TRUE(eventually(isUp));
}

TEST_F(InItsOldShutdown, AMachineThatIsForcedOffAsItComesUpStaysOff) {
    restart(false);
    // Deleting the old memory takes longer than that.
    const auto slowDrive = [] { QThread::sleep(2); };
    const auto forceOff = [&](const QUuid& id, const VMRuntimeStatus& before) {
        // Acts just on the step into running. Later reports in that state, with before already
        // running, are passed over.
        if (!isUp() || before.state == VMRunState::running) return;
        // One thread, kept busy for 2 seconds, makes whatever else is sent to the pool queue up
        // behind it. That holds the start in the gap where the force off arrives.
        Platform::blockingPool().setMaxThreadCount(1);
        Platform::inBackground(slowDrive);
        Platform::spawn(studio->announced(studio->forceStop(id)));
    };
    const auto subscription = studio->events.statusChanged.subscribe(forceOff);
    // Read before the start, because the callback lowers it. The pool is shared by the whole
    // process, so the old count is put back.
    const int usual = Platform::blockingPool().maxThreadCount();
    studio.request(studio->startMachine(tiny, {.by = Asker::link}));
    Platform::blockingPool().setMaxThreadCount(usual);
    EXPECT_FALSE(eventually([&] { return facts(studio->status(tiny).state).isActive; }, 2));
}

TEST(Guest, IsTrimmedWhileItIdlesAndOnlyOnceForWhatItWrote) {
    // The time is passed in as an argument, so a fixed date will do and no clock is involved.
    const QDateTime up = QDateTime::fromSecsSinceEpoch(1'000'000);
    const struct {
        int trimmed, written, now; // minutes after it came up; 0: never
        bool isDue;
    } cases[] = {{0, 0, 5, false}, // a boot writes too
                 {0, 3, 3, false}, // it is at work
                 {0, 3, 4, true},    {4, 3, 40, false}, {4, 4, 40, false},
                 {4, 9, 12, false},  {4, 9, 40, true},  {0, 61, 61, true}, // it is always at work
                 {61, 90, 90, false}};
    // Worked from the table: a write at 3 is too fresh at 3 and idle enough at 4. After a trim at
    // 4, a write at 3 or 4 is covered by it, however late it is. A write at 9 counts, but not at
    // 12, 8 minutes after the trim; at 40 it is due. A guest that writes without a break is due at
    // 61 and, trimmed then, not yet at 90.
    for (const auto& [trimmed, written, now, isDue] : cases) {
        const auto after = [&](int minutes) { return up.addSecs(minutes * 60); };
        // A null date says that it was not trimmed so far.
        EXPECT_EQ(VMStudioGuests::isTrimDue(up, trimmed ? after(trimmed) : QDateTime(), after(written), after(now)),
                  isDue)
            << trimmed << ' ' << written << ' ' << now;
    }
}

} // namespace

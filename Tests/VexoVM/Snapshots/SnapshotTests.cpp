/*
 * Drives snapshots of a machine, taken by hand or by SmartGuard, through the studio's model and
 * checks the records together with the files behind them. The first test clicks its way through
 * the view; the others await the controller's operations directly. SmartGuard is handed the time
 * it shall take for the present, so hours pass at once. A machine that is merely reported as
 * paused has no engine, so an attempt on it fails, and that error is how the tests see that an
 * attempt was made. Old news must therefore be forgotten before the next attempt is judged.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/SignalQEMU.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/SmartGuard/VMStudioSmartGuard.h"
#include "VexoVM/Snapshots/VMSnapshotsAndBurnerView.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include <csignal>

namespace {

using namespace std::chrono_literals;
namespace Files = Platform::Files;

TEST(SnapshotSection, GoesBackAndDeletesOnlyAfterAskingAndBranches) {
    TestStudio studio(
        {"web"}, [](VMStore::PersistedState& state) { Files::replace(state.machines[0].diskImagePath(), "before"); });
    const QString disk = studio.machine().diskImagePath();
    Screen screen(VMSnapshotsAndBurnerView(*studio.studio), {900, 900});
    const auto says = [&](const QString& start) {
        return screen.waitFor([&] { return studio.status().startsWith(start); });
    };
    screen.type("Name", "Clean");
    screen.click("Take Snapshot");
    ASSERT_TRUE(says("Snapshot 'Clean' of 'web' captured"));
    // The disk differs from its snapshot from here on, so its content tells whether a restore has
    // taken place.
    Files::replace(disk, "after");

    // No answer is scripted for these two questions, so neither may do anything. Taking the alert
    // off the list lets the second round wait for its own question instead of finding the first
    // one.
    for (const char* button : {"Restore 'Clean'", "Delete 'Clean'"}) {
        screen.click(button);
        ASSERT_TRUE(screen.waitFor([&] { return !studio.desktop.alerts.isEmpty(); }));
        EXPECT_TRUE(studio.desktop.alerts.takeLast().buttons.last().isDefault) << "Return cancels";
    }
    EXPECT_EQ(Files::read(disk), "after");
    // One answer for each of the three clicks below that ask: Restore, Branch and Delete 'Clean'.
    studio.desktop.buttons = {"Roll Back", "Branch", "Delete Snapshot"};
    screen.click("Restore");
    ASSERT_TRUE(says("Rolled back"));
    EXPECT_EQ(Files::read(disk), "before");
    screen.click("Branch");
    ASSERT_TRUE(says("Branched new VM 'web [Clean]'"));
    EXPECT_EQ(Files::read(studio.machine().diskImagePath()), "before");

    // The branch has taken index 0 and moved 'web' to 1. The original has to be selected again
    // before the view offers its snapshot for deletion.
    studio->selectedMachineID = studio.id(1);
    screen.settle();
    screen.click("Delete 'Clean'");
    EXPECT_TRUE(screen.waitFor([&] { return studio.machine(1).snapshots.isEmpty(); }));
}

TEST(SmartGuard, AFailedAttemptCountsAndIsTold) {
    TestStudio studio({"web"}, [](auto& state) {
        state.machines[0].smartGuardIntervalMinutes = 60;
        state.machines[0].snapshots = {
            {.id = QUuid::createUuid(), .name = "SmartGuard old", .createdAt = QDateTime::currentDateTime()}};
    });
    // True means that an attempt was made at that time, because an attempt fails here.
    const auto triesAfter = [&](int minutes) {
        studio.forgetNews();
        await(
            studio->smartGuard().evaluateSmartGuardSnapshotsIfDue(QDateTime::currentDateTime().addSecs(minutes * 60)));
        return studio.error().startsWith("SmartGuard snapshot failed for 'web'");
    };
    EXPECT_FALSE(triesAfter(600));     // it is off
    studio.report(VMRunState::paused); // with no engine behind it
    // Braces evaluate from left to right, so each call sees what the one before it left. The
    // snapshot dates from now and the interval is 60 minutes: 50 is too early, 60 is due and
    // fails, 61 is one minute after that failure, and 71 is eleven minutes after it, which is
    // enough for another try though no full interval has passed.
    EXPECT_EQ((QList{triesAfter(50), triesAfter(60), triesAfter(61), triesAfter(71)}),
              (QList{false, true, false, true})); // soon, since a full drive may have room again
}

TEST(SmartGuard, GoesOnAfterTheClockWasAhead) {
    const QDateTime now = QDateTime::currentDateTime();
    TestStudio studio({"web"}, [&](auto& state) {
        state.machines[0].smartGuardIntervalMinutes = 60;
        state.machines[0].lastBootedAt = now.addYears(1);
    });
    studio.report(VMRunState::paused);
    const auto tries = [&](const QDateTime& time) {
        studio.forgetNews();
        await(studio->smartGuard().evaluateSmartGuardSnapshotsIfDue(time));
        return !studio.error().isEmpty();
    };
    // The first time equals the recorded boot, so no interval has passed. Then the clock is back
    // at the present and the boot lies a year ahead, which must count as due, or nothing would be
    // tried for a year. The third comes 60 seconds after that failed attempt and has to wait.
    EXPECT_EQ((QList{tries(now.addYears(1)), tries(now), tries(now.addSecs(60))}), (QList{false, true, false}));
    studio->updateMachine(studio.id(), [&](VMMachineSpec& machine) {
        machine.snapshots = {{.id = QUuid::createUuid(), .name = "SmartGuard", .createdAt = now.addYears(1)}};
    });
    // The same with a snapshot from the future: 120 seconds are too soon after the failure at
    // zero, while 3700 are more than the interval of 3600.
    EXPECT_EQ((QList{tries(now.addSecs(120)), tries(now.addSecs(3700))}), (QList{false, true}));
}

TEST(SmartGuard, ASilentGuestKeepsNoOtherWaiting) {
    TestStudio studio({"silent", "web"}, [](auto& state) {
        for (VMMachineSpec& machine : state.machines) machine.smartGuardIntervalMinutes = 60;
        state.machines[0].headlessByDefault = true;
        TinyGuest::arm64().install(state.machines[0]);
    });
    ASSERT_TRUE(studio.request(studio->startMachine(studio.id()))) << qPrintable(studio.error());
    studio.report(VMRunState::paused, 1); // with no engine behind it, which is told
    studio->smartGuard().patience = 1s;
    // A stopped process stays alive but answers nothing, so the wait for 'silent' can end only by
    // the patience of one second set above.
    ASSERT_TRUE(signalQEMU(SIGSTOP));
    // Two and four hours are both more than an interval apart from the try before. That 'web'
    // fails anew in each round shows that its turn came although 'silent' was still unanswered.
    for (const int hours : {2, 4}) {
        studio.forgetNews();
        await(
            studio->smartGuard().evaluateSmartGuardSnapshotsIfDue(QDateTime::currentDateTime().addSecs(hours * 3600)));
        EXPECT_TRUE(studio.error().startsWith("SmartGuard snapshot failed for 'web'")) << qPrintable(studio.error());
    }
    // It was only slow. Nobody has begun a second copy meanwhile.
    ASSERT_TRUE(signalQEMU(SIGCONT));
    // Hidden files and names with something after disk.img are counted too, so that an unfinished
    // or second copy would be noticed.
    const auto copies = [&] {
        return QDir(studio.machine().snapshotsDirectory()).entryList({"*disk.img*"}, QDir::Files | QDir::Hidden);
    };
    EXPECT_TRUE(eventually([&] { return studio.machine().snapshots.size() == 1 && copies().size() == 1; }))
        << qPrintable(copies().join(' '));
}

// Copies take minutes where a file system can't share blocks, and automatic snapshots are cleared out unasked.
TEST(Snapshots, WhatIsBeingReadOutlivesItsDeletion) {
    TestStudio studio({"web"});
    const QUuid id = studio.id();
    {
        // Sixteen blocks of 32 MiB make 512 MiB of real data, which gives the copy some length
        // where blocks can't be shared. The braces close the file, and so flush it, before the
        // snapshot is taken.
        QFile disk(studio.machine().diskImagePath());
        ASSERT_TRUE(disk.open(QFile::ReadWrite));
        for (int i = 0; i < 16; ++i) disk.write(QByteArray(32 << 20, 'x'));
    }
    Files::replace(studio.machine().efiVariableStorePath(), "variables"); // which are opened after the disk is copied
    for (const bool restores : {false, true}) {
        ASSERT_TRUE(studio.request(studio->snapshots().createSnapshot(id, "S", {}))) << qPrintable(studio.error());
        const VMSnapshot point = studio->machine(id)->snapshots.first();
        const QString copy = studio->machine(id)->snapshotFilePath(point.diskCloneFilename);
        // Held and not awaited, so that the reading is still going on when the deletion arrives.
        auto reading = Platform::Failure::of(restores ? studio->snapshots().restoreSnapshot(point.id, id)
                                                      : studio->snapshots().branchNewVMFromSnapshot(point.id, id, "B"));
        // Without this wait the deletion could come before the reading has begun, and nothing
        // would be tested.
        ASSERT_TRUE(eventually([&] { return !studio->work().inProgress().isEmpty(); }));
        EXPECT_TRUE(studio.request(studio->snapshots().deleteSnapshot(point.id, id))) << qPrintable(studio.error());
        EXPECT_TRUE(studio->machine(id)->snapshots.isEmpty());
        const auto failure = await(std::move(reading));
        EXPECT_FALSE(failure) << restores << qPrintable(failure.text());
        EXPECT_TRUE(eventually([&] { return !QFileInfo::exists(copy); })) << "it goes after that";
    }
    for (const VMMachineSpec& machine : *studio->machines)
        EXPECT_EQ(Files::read(machine.efiVariableStorePath()), "variables");
}

struct SmartGuardWithGuest : testing::TestWithParam<VMArchitecture> {};

TEST_P(SmartGuardWithGuest, ASnapshotUnderWriteLoadIsOfOneInstantAndBoots) {
    const SshGuest& guest = GetParam() == VMArchitecture::arm64Native ? SshGuest::arm64() : SshGuest::amd64();
    TestStudio studio({"web"}, [&](auto& state) {
        guest.installLight(state.machines[0]);
        state.machines[0].headlessByDefault = true;
        state.machines[0].smartGuardIntervalMinutes = 60;
        state.machines[0].smartGuardMaxSnapshots = 1;
    });
    const QUuid id = studio.id();
    const auto run = [&](const QUuid& id, const QString& line) {
        return await(studio->guests().runInGuest(id, {.text = line, .patience = 300s}), 400s).standardOutput.trimmed();
    };
    // An "hour" has 3700 seconds here, so two successive rounds lie 100 seconds more than the
    // interval of 60 minutes apart.
    const auto guardAfter = [&](int hours) {
        return studio->smartGuard().evaluateSmartGuardSnapshotsIfDue(
            QDateTime::currentDateTime().addSecs(hours * 3700));
    };
    ASSERT_TRUE(studio.request(studio->startMachine(id))) << qPrintable(studio.error());
    // A counter goes to the start of the disk and then to its end: a copy that took its time would show two far apart.
    ASSERT_EQ(run(id, R"(echo kept >file; sync; setsid -f sudo python3 -c "
import os
disk, file = os.open('/dev/vda', os.O_WRONLY | os.O_SYNC), os.open('load', os.O_WRONLY | os.O_CREAT | os.O_SYNC)
for n in range(1, 10**9):
    for place in (512 << 10, 3 << 30): os.pwrite(disk, b'%4096d' % n, place)
    os.pwrite(file, os.urandom(4096), n % 9999 * 8192)
" >/dev/null 2>&1; until [ -s load ]; do sleep 1; done; echo writing)"),
              "writing");
    await(guardAfter(1));
    // With room for one snapshot, the second round has to drop the first one's record and, as the
    // directory shows below, its disk file.
    await(guardAfter(2));
    ASSERT_EQ(studio.error(), "");
    ASSERT_EQ(studio.machine().snapshots.size(), 1);
    const VMSnapshot snapshot = studio.machine().snapshots[0];
    QFile copy(studio.machine().snapshotFilePath(snapshot.diskCloneFilename));
    EXPECT_EQ(QFileInfo(copy).dir().entryList({"*disk.img*"}, QDir::Files | QDir::Hidden).size(), 1);
    // 3 << 29 is 1.5 GiB of allocated blocks, while the file reaches beyond 3 GiB, where the
    // counter is read. A copy that filled the holes would exceed the limit.
    EXPECT_LT(DiskAndAPFSSnapshotEngine::actualAllocatedBytes(copy.fileName()), qint64(3) << 29) << "holes stay holes";
    ASSERT_TRUE(copy.open(QFile::ReadOnly));
    const auto counter = [&](qint64 place) { return copy.seek(place) ? copy.read(4096).trimmed().toInt() : 0; };
    EXPECT_GT(counter(qint64(3) << 30), 0);
    // The guest writes each number near the start first and then at 3 GiB. At one instant the two
    // are equal, as 41 and 41, or the start is one ahead, as 42 and 41. Any other difference means
    // that the two places were copied at different times.
    EXPECT_THAT(counter(512 << 10) - counter(qint64(3) << 30), testing::AnyOf(0, 1));

    // The file goes from the original, so "kept" can later come only from the snapshot.
    run(id, "sudo pkill python3; rm file; sync");
    const auto branch = studio.request(studio->snapshots().branchNewVMFromSnapshot(snapshot.id, id, {}));
    ASSERT_TRUE(branch) << qPrintable(studio.error());
    if (studio->action(VMMachineAction::hibernate, id).isAvailable()) { // in the middle of another one
        auto interrupted = guardAfter(3);
        // Two disk files mean that the new copy has begun beside the old one. The second condition
        // ends the wait if the attempt is over before that is seen.
        ASSERT_TRUE(eventually(
            [&] { return QFileInfo(copy).dir().entryList({"*disk.img"}).size() == 2 || interrupted.isReady(); }));
        await(QCoro::sleepFor(100ms));
        EXPECT_TRUE(studio.request(studio->hibernateMachine(id))) << qPrintable(studio.error());
        await(std::move(interrupted));
    }
    studio.request(studio->forceStop(id));
    ASSERT_TRUE(studio.request(studio->startMachine(branch->created))) << qPrintable(studio.error());
    // The branch has to hold the file from before the load, and ext4 must have counted no errors
    // on the copied file system.
    EXPECT_EQ(run(branch->created, "cat file /sys/fs/ext4/vda2/errors_count"), "kept\n0");
}
INSTANTIATE_TEST_SUITE_P(, SmartGuardWithGuest,
                         testing::Values(VMArchitecture::arm64Native, VMArchitecture::x86_64QEMU));

} // namespace

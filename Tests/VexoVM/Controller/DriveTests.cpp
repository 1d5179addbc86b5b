// Drives that are away, silent, read-only or full.
#include "Platform/Foundation/Clock.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Support/BusyDrive.h"
#include "Tests/Support/SilentDrive.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

// The bundle is renamed and not deleted, so the record goes on naming a disk and a snapshot whose
// files are out of reach. Each of the five requests below has to be refused, and the record must
// still equal the copy taken before. A change that got through would no longer fit the folder once
// it is renamed back.
TEST(Drives, AMachineThatIsAwayComesBackAsItWas) {
    TestStudio studio({"web"});
    const QUuid id = studio.id();
    // The results of this request and the next aren't looked at, but extraDisks[0] and
    // snapshots[0] below exist only if both went through.
    studio.request(studio->disks().addSecondaryDisk(id, "Data", 8));
    studio.request(studio->snapshots().createSnapshot(id, "A", ""));
    const VMMachineSpec before = studio.machine();
    const QString away = studio.folder.filePath("away");
    ASSERT_TRUE(QDir().rename(before.bundlePath, away));
    // The memory is put into the folder while that is away. At the recorded path it can first be
    // seen after the second rename, so the hibernated state at the end has to come from a fresh
    // look.
    Platform::Files::replace(away + '/' + QFileInfo(before.savedStatePath()).fileName(), "memory");

    EXPECT_FALSE(studio.request(studio->snapshots().deleteSnapshot(before.snapshots[0].id, id)));
    EXPECT_FALSE(studio.request(studio->disks().removeSecondaryDisk(before.extraDisks[0].id, id)));
    EXPECT_FALSE(studio.request(studio->disks().addSecondaryDisk(id, "More", 8)));
    EXPECT_FALSE(studio.request(studio->snapshots().discardHibernatedState(id)));
    EXPECT_FALSE(studio.request(studio->guests().mountWindowsGuestToolsISO(id)));
    EXPECT_EQ(studio.machine(), before);
    // The size falls to 0 when the studio has noticed that the image is gone. Draining the pool
    // after that gives leftover background work its chance to make a folder at the old path, which
    // the rename below would then run into.
    ASSERT_TRUE(eventually([&] { return studio->allocatedDiskBytes(id) == 0; }));
    Platform::blockingPool().waitForDone();

    ASSERT_TRUE(QDir().rename(away, before.bundlePath)) << "nothing was made in its place";
    EXPECT_TRUE(eventually([&] {
        // Each try polls again, since the saved memory has to be looked for anew after the
        // folder's return.
        await(studio->poll());
        return studio->status(id).state == VMRunState::hibernated;
    }));
}

// Else somebody could change the hardware that its memory fits, and not change it back once the drive is there again.
TEST(Drives, AHibernatedMachineThatIsAwayIsStillHibernated) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        Platform::Files::replace(state.machines[0].savedStatePath(), "memory");
        QFile disk(state.machines[0].diskImagePath());
        // Four bytes give the image something allocated. The test needs a size above 0 first, or
        // the later wait for 0 could be over before the studio has seen the folder go.
        ASSERT_TRUE(disk.open(QFile::ReadWrite) && disk.write("data") == 4);
    });
    const VMMachineSpec before = studio.machine();
    ASSERT_TRUE(eventually([&] { return studio->allocatedDiskBytes(before.id) > 0; }));
    ASSERT_TRUE(QDir().rename(before.bundlePath, before.bundlePath + "-away"));
    studio->refreshDiskAndHibernationCache();
    ASSERT_TRUE(eventually([&] { return studio->allocatedDiskBytes(before.id) == 0; }));
    // The first pass asks the studio that saw the memory file itself. The second asks one built
    // anew from the same store while the folder is still away, so it can't have found the file by
    // looking.
    for (bool isNextDay : {false, true}) {
        if (isNextDay) {
            studio->cleanupBackgroundServicesBeforeExit();
            // The old studio is destroyed before the new one is built. With the assignment alone,
            // make_unique would run first, and two studios would share one store for a moment.
            studio.studio.reset();
            studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
        }
        EXPECT_EQ(studio->status(before.id).state, VMRunState::hibernated);
        // Even if the answer to a question is to discard the memory, the new disk has to be
        // refused, because the file to discard can't be reached. The state and the record stay as
        // they were for the second pass.
        studio.desktop.buttons = {"Discard Saved RAM & Continue"};
        EXPECT_FALSE(studio.request(studio->disks().addNBDDisk(before.id, "", "nbd://nas/disk", false)));
        EXPECT_EQ(studio.machine(), before);
    }
}

// One in the network that is just coming back fails at one file and has the next.
TEST(Drives, OneThatCantTellOfASavedMemoryDoesntCostIt) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        const QString memory = state.machines[0].savedStatePath();
        // A link that points to itself makes a lookup fail with an error about too many links,
        // which is neither "it exists" nor "there is no such file". That is how the test gets a
        // drive that can't tell.
        ASSERT_TRUE(QFile::link(memory, memory));
    });
    EXPECT_FALSE(studio.request(studio->startMachine(studio.id(), {.headless = true}))) << "it boots afresh";
    // The refusal has to name the file that couldn't be looked at, not just say that the start
    // failed.
    EXPECT_TRUE(studio.error().contains(studio.machine().savedStatePath())) << qPrintable(studio.error());

    // Lists the storage folder afresh at each call, so that comparing two calls shows whether the
    // failed clone left a folder behind.
    const auto machines = [&] { return QDir(studio->settings->vmStorageRootPath).entryList(); };
    const QStringList before = machines();
    EXPECT_FALSE(studio.request(studio->cloneMachine(studio.id())));
    EXPECT_EQ(machines(), before) << "a whole copy that no record names";
}

// Both bundles move along with their storage folder while the records keep the old paths. Choosing
// the new folder in the settings is all the studio gets to go by, and it has to rewrite both paths
// itself.
TEST(Drives, MachinesThatWereMovedAreFoundOnceTheirFolderIsChosen) {
    TestStudio studio({"web", "db"});
    const QString root = studio->settings->vmStorageRootPath, larger = studio.folder.filePath("larger");
    for (int i : {0, 1}) { // its guest had nothing to write, and was forced off
        // The run starts now, but the disk is then dated a day back, so it looks older than the
        // last start. The age alone mustn't make the studio take this machine for an outdated
        // copy, as it does in the test after this one.
        const VMRuntimeStatus running{.state = VMRunState::running, .startedAt = QDateTime::currentDateTimeUtc()};
        studio->runtimeController.onStatusChange(studio.id(i), running);
        QFile disk(studio.machine(i).diskImagePath());
        ASSERT_TRUE(disk.open(QFile::ReadWrite) &&
                    disk.setFileTime(QDateTime::currentDateTime().addDays(-1), QFile::FileModificationTime));
        // The stop is reported after the file time is set, so the old date is already in place
        // when the studio hears that the run is over.
        studio.report(VMRunState::stopped, i);
    }
    // Background work on the old paths has to be done before the folder moves, or it could fail
    // halfway or make something in the old place.
    Platform::blockingPool().waitForDone();
    ASSERT_TRUE(QDir().rename(root, larger));
    studio->updateSettings([&](auto& settings) { settings.vmStorageRootPath = larger; });
    for (int i : {0, 1})
        EXPECT_TRUE(eventually([&] { return QFileInfo(studio.machine(i).diskImagePath()).path().startsWith(larger); }));
    // A found path isn't enough: a snapshot has to read and write in the new folder.
    EXPECT_TRUE(studio.request(studio->snapshots().createSnapshot(studio.id(), "A", ""))) << qPrintable(studio.error());
}

// Whoever has copied the machines to a bigger drive works on in the old place, and deletes that one day. And a drive
// that is unplugged leaves its backup as the only one in sight.
TEST(Drives, AMachineGoesOnFromAnOlderCopyOnlyIfItsOwnerWantsThat) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        // The record says that the machine was booted just now, while the disk found later is
        // dated 3 January 2026, 9:15. That gap is what makes it an older copy.
        state.machines[0].lastBootedAt = QDateTime::currentDateTimeUtc();
    });
    const VMMachineSpec before = studio.machine();
    const QString larger = studio.folder.filePath("larger"),
                  copy = larger + '/' + QFileInfo(before.bundlePath).fileName();
    // The bundle is moved and not copied, so the old path leads nowhere and the copy is the only
    // one in sight.
    ASSERT_TRUE(QDir().mkpath(larger) && QDir().rename(before.bundlePath, copy));
    QFile disk(copy + "/disk.img");
    ASSERT_TRUE(disk.open(QFile::ReadWrite) &&
                disk.setFileTime(QDateTime(QDate(2026, 1, 3), QTime(9, 15)), QFile::FileModificationTime));
    disk.close();
    studio->updateSettings([&](auto& settings) { settings.vmStorageRootPath = larger; });
    // Choosing the folder only brings the message. The record isn't switched over by itself, which
    // the check of bundlePath further down confirms.
    EXPECT_TRUE(eventually([&] { return studio.error().contains("An older copy is in " + larger); }));
    // No button is prepared here, so the question stays without consent: the start fails, one
    // alert has been shown, and the path is unchanged.
    EXPECT_FALSE(studio.request(studio->startMachine(studio.id(), {.headless = true})));
    ASSERT_EQ(studio.desktop.alerts.size(), 1);
    // The expected date is formatted by the same QLocale call, so the check holds whatever the
    // language of the computer is.
    EXPECT_TRUE(
        studio.desktop.alerts[0].information.contains(QLocale().toString(QDate(2026, 1, 3), QLocale::ShortFormat)))
        << qPrintable(studio.desktop.alerts[0].information);
    EXPECT_EQ(studio.machine().bundlePath, before.bundlePath);

    studio.desktop.buttons = {"Use the Older Copy"};
    // The result is ignored because the boot can't succeed. What counts is that the path is
    // switched to the copy before the boot is tried.
    studio.request(studio->startMachine(studio.id(), {.headless = true})); // it has no system to boot
    EXPECT_EQ(studio.machine().bundlePath, copy);
    await(studio->forceStop(studio.id()));
}

// Here nothing is moved, unlike in the tests above. The new setting applies to the storage folder
// alone: the machine keeps its path, and the status names it so that its owner knows what was
// left.
TEST(Drives, WhoChoosesAnotherStorageFolderLearnsWhatStaysInTheOldOne) {
    TestStudio studio({"web"});
    const QString larger = studio.folder.filePath("larger"), there = studio.machine().bundlePath;
    studio->updateSettings([&](auto& settings) { settings.vmStorageRootPath = larger; });
    EXPECT_TRUE(eventually([&] { return studio.status().contains("These stay where they are: web"); }));
    EXPECT_EQ(studio.machine().bundlePath, there);
}

// Three records end up sharing one bundle: the first, a twin with the same path, and a twin that
// gets there through a linked parent folder. The first two deletions may only drop a record, and
// the third erases the files.
TEST(Drives, AMachineThatStandsTwiceInTheListLosesOnlyOneRecord) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        const QFileInfo bundle(state.machines[0].bundlePath);
        const QString otherWay = bundle.path() + "-link";
        ASSERT_TRUE(QFile::link(bundle.path(), otherWay));
        // The first round gives a path equal to the original, the second one like
        // "<root>-link/<bundle>". The texts differ but the folder is the same, so comparing paths
        // as strings wouldn't find the second twin.
        for (const QString& folder : {bundle.path(), otherWay}) {
            VMMachineSpec twin = state.machines[0];
            // Without an id of its own, a twin couldn't be told from the first record in a request
            // to delete.
            twin.id = QUuid::createUuid();
            twin.bundlePath = folder + '/' + bundle.fileName();
            state.machines << twin;
        }
    });
    const QString disk = studio.machine().diskImagePath();
    Platform::Clock::advance(std::chrono::seconds(2)); // its last answer counts for one
    // Set for the first deletion only and cleared inside the loop, so the shared folder has to be
    // recognised both with the drive busy and without. It isn't part of the studio, so it would
    // otherwise stay set for later tests.
    isDriveBusy = true;
    for (const char* left : {"two", "one"}) {
        // The id is asked for anew in each round, because the record it named before is gone by
        // then.
        EXPECT_TRUE(studio.request(studio->deleteMachine(studio.id()))) << qPrintable(studio.error());
        isDriveBusy = false;
        EXPECT_TRUE(studio.status().contains("has the same folder")) << qPrintable(studio.status());
        EXPECT_TRUE(QFileInfo::exists(disk)) << left;
    }
    // Now no other record leads to the folder, so this deletion has to erase the disk too.
    EXPECT_TRUE(studio.request(studio->deleteMachine(studio.id())));
    EXPECT_FALSE(QFileInfo::exists(disk));
}

// Here the bundle's own path is a link, not its parent. After the first record is deleted, the
// remaining one reaches its disk only through that link, so the disk still being there shows that
// the real folder was spared.
TEST(Drives, AMachineWhoseFolderIsALinkKeepsWhatItLeadsTo) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        VMMachineSpec twin = state.machines[0];
        const QFileInfo bundle(twin.bundlePath);
        twin.id = QUuid::createUuid();
        twin.bundlePath = bundle.path() + "-old/" + bundle.fileName();
        // The folder for the link has to be made first, since QFile::link doesn't create missing
        // parents.
        ASSERT_TRUE(QDir().mkpath(bundle.path() + "-old") && QFile::link(bundle.filePath(), twin.bundlePath));
        state.machines << twin;
    });
    EXPECT_TRUE(studio.request(studio->deleteMachine(studio.id()))) << qPrintable(studio.error());
    EXPECT_TRUE(QFileInfo::exists(studio.machine().diskImagePath()));
}

TEST(Drives, OneThatNeverAnswersHoldsUpOnlyItsOwnMachines) {
    const SilentDrive drive;
    // Without the rights to mount, the test is skipped and not failed, as it would have nothing to
    // check.
    if (!drive) GTEST_SKIP() << "only root can mount one";
    TestStudio studio({"here", "there"}, [&](VMStore::PersistedState& state) {
        QFile disk(state.machines[0].diskImagePath());
        ASSERT_TRUE(disk.open(QFile::ReadWrite) && disk.write("data") == 4);
        // The storage folder itself is on the silent drive too, so questions about the host run
        // into it as well as those about the second machine. The host's CPU count has to become
        // known all the same.
        state.settings.vmStorageRootPath = drive.path();
        state.machines[1].bundlePath = drive.path() + "/there-123456.vexovm";
    });
    await(studio->hostIsKnown());
    EXPECT_GT(studio->hostCapabilities->hostCPUCount, 0);
    // The start has to come back with a failure instead of waiting on, and the snapshot right
    // after it has to succeed for the machine that lives elsewhere.
    EXPECT_FALSE(studio.request(studio->startMachine(studio.id(1))));
    EXPECT_TRUE(studio.error().contains("doesn't answer")) << qPrintable(studio.error());
    EXPECT_TRUE(studio.request(studio->snapshots().createSnapshot(studio.id(0), "A", "")))
        << qPrintable(studio.error());
    EXPECT_TRUE(eventually([&] { return studio->allocatedDiskBytes(studio.id(0)) > 0; }))
        << "the other one is measured";
}

TEST(Drives, WhoWantsSomethingOfOneThatNeverAnswersHearsThatWhileTheWindowsLive) {
    // Being declared before the studio, the drive would outlive it. The optional lets the test end
    // the drive by hand while the studio is still there, which frees whatever is blocked on it.
    std::optional<SilentDrive> drive(std::in_place);
    if (!*drive) GTEST_SKIP() << "only root can mount one";
    // Both file names are filled in although no such files were made, so that the requests about
    // this snapshot have something to look for on the drive.
    const VMSnapshot snapshot{.id = QUuid::createUuid(), .diskCloneFilename = "disk", .savedStateCloneFilename = "RAM"};
    TestStudio studio({"there"}, [&](VMStore::PersistedState& state) {
        state.machines[0].bundlePath = drive->path() + "/there-123456.vexovm";
        state.machines[0].snapshots = {snapshot};
    });
    const QUuid id = studio.id();
    QElapsedTimer sinceBeat;
    qint64 longestPause = 0;
    QTimer heart;
    // Each beat measures the time since the last one and keeps the longest. If the event loop were
    // blocked for 3 seconds, the next beat would come that late and record about 3000.
    heart.callOnTimeout([&] { longestPause = qMax(longestPause, sinceBeat.restart()); });
    // Has to run before the first beat, because restart() on a QElapsedTimer that was never
    // started gives no defined result.
    sinceBeat.start();
    heart.start(10);
    // All six are begun before one is awaited, so their waits overlap. Failure::of brings their
    // different results to one type, which lets them share a vector.
    std::vector<QCoro::Task<Platform::Failure>> wishes; // side by side
    wishes.push_back(Platform::Failure::of(studio->disks().compactAllStoppedMachines()));
    wishes.push_back(Platform::Failure::of(studio->disks().expandPrimaryDisk(id, 8)));
    wishes.push_back(Platform::Failure::of(studio->disks().exportEncryptedVaultArchive(id)));
    wishes.push_back(Platform::Failure::of(studio->snapshots().deleteSnapshot(snapshot.id, id)));
    wishes.push_back(Platform::Failure::of(studio->setTimeMachineExcluded(true, id)));
    wishes.push_back(Platform::Failure::of(studio->snapshots().whyMemoryStaysAway(snapshot.id, id)));
    // The text is the system's own for a timeout, so each request has to pass on the real cause.
    // The heart goes on beating while these are awaited.
    for (auto& wish : wishes) EXPECT_TRUE(await(std::move(wish)).text().contains("Connection timed out"));
    // In milliseconds. Read after the last request has ended, so the waits of all six are covered.
    EXPECT_LT(longestPause, 10'000);
    drive.reset(); // whoever still waits for it can end
}

TEST(Drives, ASharedFolderThatNeverAnswersHoldsUpNoOtherMachine) {
    std::optional<SilentDrive> drive(std::in_place);
    if (!*drive) GTEST_SKIP() << "only root can mount one";
    TestStudio studio({"here", "there"}, [&](VMStore::PersistedState& state) {
        TinyGuest::arm64().install(state.machines[0]);
        // The silent path stands only in the record of the second machine, which is never started.
        // Starting the first mustn't wait for a look at the folders that others share.
        state.machines[1].sharedFolders = {{.hostPath = drive->path()}}; // which doesn't even run
    });
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id(), {.headless = true}))) << qPrintable(studio.error());
    drive.reset(); // whoever still waits for it can end
    await(studio->forceStop(studio.id()));
}

// Many keep their installers on one in the network.
TEST(Drives, ADiscThatNeverAnswersCostsOnlyTheDisc) {
    // Two machines, two things that the disc mustn't hold up: finding out that the first is
    // hibernated, and starting the second, whose installer is on the silent drive.
    std::optional<SilentDrive> drive(std::in_place);
    if (!*drive) GTEST_SKIP() << "only root can mount one";
    TestStudio studio({"hibernated", "other"}, [&](VMStore::PersistedState& state) {
        Platform::Files::replace(state.machines[0].savedStatePath(), "memory");
        TinyGuest::arm64().install(state.machines[1]);
        state.machines[1].isoInstallerPath = drive->path() + "/debian.iso";
    });
    EXPECT_TRUE(eventually([&] { return studio->status(studio.id()).state == VMRunState::hibernated; }, 20));
    EXPECT_TRUE(studio.request(studio->startMachine(studio.id(1), {.headless = true}))) << qPrintable(studio.error());
    // The start succeeded and there is an error nonetheless: the machine runs without its disc,
    // and its owner is told which one is left out.
    EXPECT_TRUE(studio.error().contains("debian.iso")) << qPrintable(studio.error());
    drive.reset();
    await(studio->forceStop(studio.id(1)));
}

// A machine that starts at launch, and whose folder isn't there yet.
static void markAndTakeAway(VMStore::PersistedState& state) {
    // The record keeps the old path, so it points to a folder that isn't there. Callers bring the
    // machine back by renaming "<bundlePath>-away". An ASSERT that fails here leaves only this
    // function, not the test that uses it.
    VMMachineSpec& machine = state.machines[0];
    // Has to come before the rename, while bundlePath still leads to the folder.
    TinyGuest::arm64().install(machine);
    machine.autoStartOnAppLaunch = machine.headlessByDefault = true;
    ASSERT_TRUE(QDir().rename(machine.bundlePath, machine.bundlePath + "-away"));
}

// As drives on USB do after a login.
TEST(Drives, AMarkedMachineStartsOnceItsDriveIsThere) {
    TestStudio studio({"web"}, markAndTakeAway);
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); })) << "what doesn't start is told";
    const VMMachineSpec web = studio.machine();
    // The folder is put back before the mount below, so that it is already in place when the
    // studio notices a new drive.
    ASSERT_TRUE(QDir().rename(web.bundlePath + "-away", web.bundlePath));
    // This drive doesn't hold the machine. Its being mounted is the sign that makes the studio try
    // again.
    const SmallDrive comes(1);
    if (!comes) GTEST_SKIP() << "only root can mount one";
    EXPECT_TRUE(eventually([&] { return studio->status(web.id).state == VMRunState::running; }))
        << qPrintable(studio.error());
    await(studio->forceStop(web.id));
}

// One in the network may be mounted long before it answers, which no mount tells.
TEST(Drives, AMarkedMachineStartsOnceItsDriveCanTellOfIt) {
    TestStudio studio({"web"}, [](VMStore::PersistedState& state) {
        markAndTakeAway(state);
        const QString bundle = state.machines[0].bundlePath;
        // The link to itself makes the lookup of the folder fail with an error, instead of saying
        // that there is none. No drive is mounted later in this test, so the studio has to look
        // again without being prompted.
        ASSERT_TRUE(QFile::link(bundle, bundle));
    });
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); }));
    const VMMachineSpec web = studio.machine();
    // The link has to go first, as QDir::rename doesn't replace what exists. QFile::remove takes
    // away the link itself and follows nothing.
    ASSERT_TRUE(QFile::remove(web.bundlePath) && QDir().rename(web.bundlePath + "-away", web.bundlePath));
    EXPECT_TRUE(eventually([&] { return studio->status(web.id).state == VMRunState::running; }))
        << qPrintable(studio.error());
    await(studio->forceStop(web.id));
}

// After a power cut, the server in the network may come up minutes after this computer.
TEST(Drives, OneThatNeverAnswersHoldsUpNoMarkedMachineOfAnother) {
    std::optional<SilentDrive> drive(std::in_place);
    if (!*drive) GTEST_SKIP() << "only root can mount one";
    // The three on the silent drive come first in the list. If marked machines were started
    // strictly one after another, the last would have to sit through the waits of all three.
    TestStudio studio({"there", "there too", "and there", "here"}, [&](VMStore::PersistedState& state) {
        for (VMMachineSpec& machine : state.machines) {
            TinyGuest::arm64().install(machine);
            machine.autoStartOnAppLaunch = machine.headlessByDefault = true;
            // Compares addresses to spare the last machine in the list. The path is changed after
            // the guest is installed, so nothing is written to the silent drive.
            if (&machine != &state.machines.last()) machine.bundlePath = drive->path() + '/' + machine.name;
        }
    });
    EXPECT_TRUE(eventually([&] { return studio->status(studio.id(3)).state == VMRunState::running; }));
    drive.reset(); // whoever still waits for it can end
    await(studio->forceStop(studio.id(3)));
}

TEST(Drives, AMarkedMachineStaysOffWhereSomebodyWantsThatBeforeItsDriveComes) {
    TestStudio studio({"web"}, markAndTakeAway);
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); }));
    const VMMachineSpec web = studio.machine();
    // Nothing runs at this point, so there is nothing to hibernate. The request still says that
    // machines should be off, and that has to cancel the start that is pending.
    studio.request(studio->hibernateAllRunningMachines());
    ASSERT_TRUE(QDir().rename(web.bundlePath + "-away", web.bundlePath));
    const SmallDrive comes(1);
    if (!comes) GTEST_SKIP() << "only root can mount one";
    // Turned round: the wait has to run out without the machine becoming active. The forced stop
    // after it cleans up in case it did start.
    EXPECT_FALSE(eventually([&] { return facts(studio->status(web.id).state).isActive; }, 3));
    await(studio->forceStop(web.id));
}

// Whoever has shut it down may be about to copy it.
TEST(Drives, AMarkedMachineThatRanMeanwhileDoesntStartWithAnotherDrive) {
    TestStudio studio({"web"}, markAndTakeAway);
    ASSERT_TRUE(eventually([&] { return !studio.error().isEmpty(); }));
    const VMMachineSpec web = studio.machine();
    ASSERT_TRUE(QDir().rename(web.bundlePath + "-away", web.bundlePath));
    // Started by hand and stopped again before a drive is mounted. That uses up the mark, so the
    // mount below, which starts the machine two tests earlier, mustn't do so here.
    ASSERT_TRUE(studio.request(studio->startMachine(web.id))) << qPrintable(studio.error());
    await(studio->forceStop(web.id));
    const SmallDrive comes(1);
    if (!comes) GTEST_SKIP() << "only root can mount one";
    EXPECT_FALSE(eventually([&] { return facts(studio->status(web.id).state).isActive; }, 3));
    await(studio->forceStop(web.id));
}

// Two ways to erase nothing. If the files are there but can't be removed, the deletion fails and
// the record stays; if the folder is missing, the record goes and the status says that nothing was
// erased.
TEST(Drives, DeletingSaysWhatItDidNotErase) {
    TestStudio studio({"stuck", "away"});
    // The real folders have to go first: the link below needs the first one's path free, and the
    // second is meant to be missing.
    for (const VMMachineSpec& machine : *studio->machines) ASSERT_TRUE(QDir(machine.bundlePath).removeRecursively());
    ASSERT_TRUE(QFile::link("/proc/sys", studio.machine(0).bundlePath)); // where not even root may write
    EXPECT_FALSE(studio.request(studio->deleteMachine(studio.id(0))));
    // An ASSERT, because id(1) below would name no machine if the first record had been dropped.
    ASSERT_EQ(studio->machines->size(), 2);

    EXPECT_TRUE(studio.request(studio->deleteMachine(studio.id(1))));
    EXPECT_TRUE(studio.status().contains("Nothing was erased")) << qPrintable(studio.status());
    EXPECT_EQ(studio->machines->size(), 1);
}

TEST(Drives, WhatOneWontLetGoOfStaysInTheRecord) {
    TestStudio studio({"web"});
    const QUuid id = studio.id();
    studio.request(studio->disks().addSecondaryDisk(id, "Data", 8));
    studio.request(studio->snapshots().createSnapshot(id, "A", ""));
    const VMMachineSpec before = studio.machine();
    // Both folders become links into a place where nothing can be deleted, so the snapshot and the
    // disk can't be removed from it.
    for (const QString& folder : {before.snapshotsDirectory(), before.extraDisksDirectory()})
        ASSERT_TRUE(QDir(folder).removeRecursively() && QFile::link("/sys/kernel", folder)); // not even for root
    EXPECT_FALSE(studio.request(studio->snapshots().deleteSnapshot(before.snapshots[0].id, id)));
    EXPECT_TRUE(studio.error().contains(before.snapshots[0].diskCloneFilename)) << qPrintable(studio.error());
    EXPECT_FALSE(studio.request(studio->disks().removeSecondaryDisk(before.extraDisks[0].id, id)));
    // A record dropped after a failed removal would leave files that nobody knows of. Both lists
    // therefore have to equal the copy taken before the requests.
    EXPECT_EQ(std::tuple(studio.machine().snapshots, studio.machine().extraDisks),
              std::tuple(before.snapshots, before.extraDisks));
}

TEST(Drives, AChangeThatCantBeSavedIsNotKeptSecret) {
    TestStudio studio({"web"});
    const QString inventory = studio.folder.filePath("App/vm-inventory.json");
    // A folder with something in it now stands where the file belongs. A file can't be renamed
    // over it, and it can't be removed as an empty folder could.
    ASSERT_TRUE(QFile::remove(inventory) && QDir().mkpath(inventory + "/in the way"));
    studio.request(studio->updateMachineTagsAndNotes(studio.id(), "", "the only copy"));
    EXPECT_TRUE(eventually([&] { return studio.error().startsWith("The list of machines can't be saved"); }));
    studio->cleanupBackgroundServicesBeforeExit();
    // By now the window may be gone, so the failure is also told as a notification, and exactly
    // once.
    EXPECT_EQ(studio.desktop.notifications.filter("can't be saved").size(), 1);
}

TEST(Drives, BesideADamagedInventoryOnlyWhatNeverWasWholeIsSwept) {
    TestStudio studio({"web"});
    const QString root = studio->settings->vmStorageRootPath,
                  half = root + '/' + Unrecorded::unfinishedName().left(20) + "0123abcd1-abcdef",
                  unnamed = root + "/db-123456.vexovm";
    // The first studio has to be gone and its sweep finished before the folders are made, or it
    // might treat them without knowing of the damage.
    studio.studio.reset();
    Platform::blockingPool().waitForDone(); // its own sweep, which knew of no damage
    for (const QString& folder : {half, unnamed}) Platform::Files::makeFolder(folder);
    // Marks the whole machine as one that no record names yet. Beside a damaged inventory that
    // proves little, since its record may have been in the damaged part, so the folder has to
    // stay.
    Platform::Files::replace(root + "/.unrecorded-db-123456.vexovm", "an earlier run");
    Platform::Files::replace(studio.folder.filePath("App/vm-inventory damaged earlier.json"), "{");
    studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
    EXPECT_TRUE(eventually([&] { return !QFileInfo::exists(half); }));
    // That the unnamed folder is still there means something only once the sweep has ended, so the
    // pool is drained before looking.
    Platform::blockingPool().waitForDone();
    EXPECT_TRUE(QFileInfo::exists(unnamed));
}

// A new computer: ./run has started the studio there, and closing its window doesn't quit it.
TEST(Drives, MachinesRestoredBesideARunningStudioAreThereAtItsNextLaunch) {
    const QString root = VexoVMSettings::defaultStorageRoot(),
                  former = QFileInfo(Platform::Files::home()).path() + "/former/VexoVMs";
    // The first round restores a backup whose paths still fit. In the second they lead to another
    // home, so the machine has to be found in this computer's folder under the same name.
    for (const QString& before : {root, former}) {
        SCOPED_TRACE(qPrintable(before));
        TestStudio studio({"New"});
        VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
        machine.name = "Dev";
        machine = VMManagerService::createMachine(machine, root, {.maxAllowedCPUCount = 1});
        Unrecorded::forget({machine.bundlePath});
        const QString there = machine.bundlePath;
        // Only the record is changed. The files stay where createMachine put them, and that path
        // is kept in "there" for the check after the relaunch.
        machine.bundlePath = before + '/' + QFileInfo(there).fileName();
        VMStore::PersistedState backup;
        backup.settings.vmStorageRootPath = before;
        backup.machines = {machine};
        Platform::Files::replace(studio.folder.filePath("App/vm-inventory.json"), Json::write(backup));
        // The changed setting makes the running studio save. It mustn't write over the inventory
        // that was put there behind its back, and has to ask for a new start instead.
        studio->updateSettings([](VexoVMSettings& settings) { settings.autoSnapshotBeforeBoot = true; });
        EXPECT_TRUE(await(studio.store.written()));
        EXPECT_TRUE(eventually([&] { return studio.error().contains("start it again"); }));

        studio.studio.reset();
        studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
        // The restored machine comes first and the one made meanwhile second, so neither list has
        // replaced the other.
        ASSERT_EQ(studio->machines->size(), 2);
        EXPECT_EQ(studio.machine(1).name, "New");
        EXPECT_TRUE(eventually([&] { return studio.machine().bundlePath == there; }));
        EXPECT_EQ(studio->settings->vmStorageRootPath, root);
        Platform::blockingPool().waitForDone();
        // Both rounds use the same root, so the machine of the first has to be gone before the
        // second. The pool is drained first, so that nothing is still at work in there.
        QDir(root).removeRecursively();
    }
}

// On a second computer, with the drive that holds the machines of the first.
TEST(Drives, MachinesWhoseListStayedBehindAreNamedWhereSomebodyLooksForThem) {
    const TestStudio first({"Dev"});
    const QString bundle = first.machine().bundlePath, folder = QFileInfo(bundle).path();
    // Without this the folder would still count as one whose record is about to be written. Now it
    // is just a machine that no list names.
    Unrecorded::forget({bundle});
    const auto isNamed = [&](TestStudio& studio) {
        return eventually([&] { return studio.error().contains(QFileInfo(bundle).fileName()); });
    };
    // Three ways to come upon the folder: its bundle is opened, it is chosen in the settings, or
    // it is already the storage folder at launch. The last needs no request, so only its message
    // is awaited.
    TestStudio dropped, chosen, launched({}, [&](auto&state) { state.settings.vmStorageRootPath = folder; });
    dropped->openFiles({bundle});
    EXPECT_TRUE(isNamed(dropped));
    chosen->updateSettings([&](VexoVMSettings& settings) { settings.vmStorageRootPath = folder; });
    EXPECT_TRUE(isNamed(chosen));
    EXPECT_TRUE(isNamed(launched));
}

} // namespace

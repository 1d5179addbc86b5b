/*
 * Takes machines through their whole life in a studio built for the test: creating, naming,
 * starting, pausing, saving, restoring, cloning, exporting and deleting. A test passes the
 * operation that a studio method returns to `studio.request` or `await`, then checks the news in
 * `status()` and `error()`, the machine's spec, its run state and the files on disk. Answers to
 * dialogs are queued in `studio.desktop` before the call that asks. Some tests boot a tiny guest,
 * others only report a run state by hand. Steps within a test build on the ones before, so their
 * order matters.
 */
#include "Platform/Security/Random.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QKeyEvent>
#include <QStorageInfo>
#include <fcntl.h>

namespace {

// ReadWrite creates a missing file but doesn't truncate an existing one, so only the first bytes
// change and a disk image keeps its size: "later" written over a 1 GB disk replaces five bytes. A
// failure ends the whole test program, since what follows would check the wrong contents.
void write(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    if (!file.open(QFile::ReadWrite) || file.write(bytes) != bytes.size()) qFatal("%s", qPrintable(path));
}
// Reads at most `size` bytes, so a large disk image isn't loaded whole. A file that can't be
// opened gives an empty array, which fails the comparison in the caller.
QByteArray start(const QString& path, qint64 size) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.read(size) : QByteArray();
}

// Its firmware would only show a prompt.
TEST(Lifecycle, AMachineWithNothingToBootSaysSo) {
    TestStudio studio;
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    request.name = "box";
    request.memoryGB = request.cpuCount = 1;
    request.headlessByDefault = true;
    const QUuid id = studio.request(studio->createMachine(request, {})).value().created;
    // Forgets earlier news first, so that a warning from the last call can't count for this one,
    // and forces the machine off at the end, so that it can be called again. The machine has to
    // run in both cases: an empty disk earns a warning, not a refusal.
    const auto startsWithNothing = [&] {
        studio.forgetNews();
        studio.request(studio->startMachine(id));
        EXPECT_EQ(studio->status(id).state, VMRunState::running);
        const bool isTold = studio.error().startsWith("The disk of 'box' is empty, and no installer is attached.");
        studio.request(studio->forceStop(id));
        return isTold;
    };
    EXPECT_TRUE(startsWithNothing());
    // A few bytes at the start of the disk are enough for it no longer to count as empty.
    write(studio.machine().diskImagePath(), "a system");
    EXPECT_FALSE(startsWithNothing());
}

// Of two with one name, links and ssh would reach the first.
TEST(Lifecycle, EveryNewMachineHasANameOfItsOwn) {
    TestStudio studio({"Web"});
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    // Differs from the existing "Web" only in case, which still counts as the same name, so the
    // new machine becomes "web 2".
    request.name = "web";
    studio.request(studio->createMachine(request, {}));
    EXPECT_TRUE(studio.status().startsWith("Created 'web 2'")) << qPrintable(studio.status());
    const QUuid id = studio->findMachine("Web")->id;
    for (int i = 0; i < 2; ++i) studio.request(studio->cloneMachine(id));
    EXPECT_EQ(studio.machine().name, "Web Clone 2");
    // By now "Web", "web 2", "Web Clone" and "Web Clone 2" exist, and the last of them is renamed.
    // "WEB" is taken, and so is its 2, which gives "WEB 3". Asking for "WEB" again gives the same,
    // as a machine's own name isn't in its way, and for that reason "web 3" is granted as typed.
    for (const auto& [wanted, given] : {std::pair("WEB", "WEB 3"), {"WEB", "WEB 3"}, {"web 3", "web 3"}}) {
        studio.request(studio->renameMachine(studio.id(), wanted));
        EXPECT_EQ(studio.machine().name, given);
    }
}

// It may come with a stranger's archive, and stands in the titles of windows.
TEST(Lifecycle, ANameIsPlain) {
    TestStudio studio({"web"});
    studio.request(studio->renameMachine(studio.id(), "a\n\u202eb www." + QString(40, u'!')));
    EXPECT_EQ(studio.machine().name, "a b www.!!!!!!!");
}

// Two marks tell what came back. The shell variable `point` lives only in the guest's memory, so
// its value shows whether that memory was resumed. The first five bytes of the disk, "first" or
// "later", show which disk is in place.
TEST(Lifecycle, AMachineIsCreatedRunsAndGoesBackAndOn) {
    TestStudio studio;
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    request.name = "tiny";
    request.memoryGB = request.cpuCount = 1;
    request.headlessByDefault = true;
    const QUuid id = studio.request(studio->createMachine(request, {})).value().created;
    studio->updateMachine(id, [](VMMachineSpec& machine) {
        TinyGuest::arm64().install(machine);
        write(machine.diskImagePath(), "first");
        machine.diskSizeGB = 1;
    });
    const auto state = [&] { return studio->status(id).state; };
    // Waits for the text in the serial output. On failure it adds the studio's error and all that
    // the guest printed, without which a timeout would say nothing of the cause.
    const auto says = [&](const QString& text) {
        const bool said = eventually([&] { return studio->serialBuffers.value(id).contains(text); });
        if (!said) ADD_FAILURE() << qPrintable(studio.error() + studio->serialBuffers.value(id));
        return said;
    };
    // Clears the output before it sends, so that an older answer can't match. The answer must hold
    // the expanded value: a guest that echoes the typed line shows "at $point", and only the shell
    // that ran it prints "at first".
    const auto run = [&](const QString& command, const QString& answer) {
        studio->clearSerialOutput(id);
        studio->sendSerialLine(id, command);
        return says(answer);
    };

    studio.request(studio->disks().addSecondaryDisk(id, "Photos", 8));
    // Removes the file but leaves the disk in the spec, as when a drive is unplugged. The start
    // has to go on without it and name it.
    QFile::remove(studio.machine().extraDiskPath(studio.machine().extraDisks.at(0)));
    studio.request(studio->startMachine(id));
    EXPECT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    EXPECT_EQ(studio.error(), "Started 'tiny' without these disks, which can't be reached: Photos");
    studio->updateMachine(id, [](VMMachineSpec& machine) { machine.extraDisks.clear(); });
    EXPECT_TRUE(studio.machine().lastBootedAt);
    studio.request(studio->startMachine(id));
    EXPECT_EQ(studio.error(), "'tiny' is already running.");
    QList<QUuid> shown;
    // With somebody to open a console window, starting a running machine shows that window instead
    // of complaining that it already runs.
    studio->onOpenConsoleWindow = [&](const QUuid& id) { shown << id; };
    studio.request(studio->startMachine(id));
    EXPECT_EQ(shown, QList{id});
    EXPECT_TRUE(studio.error().startsWith("Started 'tiny' without")) << "it still is";
    // The hook refers to `shown`, which is destroyed before the studio, and later starts shouldn't
    // go through it.
    studio->onOpenConsoleWindow = {};
    ASSERT_TRUE(says("Ready at"));
    // The address isn't there as soon as the guest is ready, so the test polls by itself until one
    // is known.
    EXPECT_TRUE(eventually([&] {
        await(studio->poll());
        return studio->status(id).guestIPAddress.has_value();
    }));
    studio.request(studio->togglePause(id));
    EXPECT_EQ(state(), VMRunState::paused);
    studio.request(studio->togglePause(id));

    ASSERT_TRUE(run("point=first; echo at $point", "at first"));
    // The capture is under way as soon as the call returns, so it is listed as work in progress
    // before anything waits for it.
    Operation capture = studio->snapshots().captureLiveRAMAndDiskSnapshot(id, "first");
    EXPECT_EQ(studio->work().inProgress(), QStringList{"Taking a snapshot of 'tiny'…"}) << "quitting asks about it";
    studio.request(std::move(capture));
    EXPECT_TRUE(studio.status().endsWith(" + RAM State).")) << qPrintable(studio.status() + studio.error());
    // The machine doesn't run on after such a snapshot. It stays down with its memory saved, and
    // the next start resumes from there.
    EXPECT_EQ(state(), VMRunState::hibernated);

    // `Failure::of` turns what the start would throw into a value, so this one can be given up in
    // the middle and looked at later. The wait makes sure that it got as far as a running process
    // before it is forced off.
    auto givenUp = Platform::Failure::of(studio->startMachine(id));
    ASSERT_TRUE(eventually([&] { return studio->runtimeController.isRunning(id); }));
    // Spawned and not awaited, so that the next start arrives while the machine is still going
    // down.
    Platform::spawn(studio->announced(studio->forceStop(id)));
    studio.request(studio->startMachine(id)); // at once
    const Platform::Failure declined = await(std::move(givenUp));
    EXPECT_TRUE(declined);
    EXPECT_EQ(declined.text(), "") << "whoever forced it off knows";
    // The start that was given up mustn't have used up the saved memory, so `point` is still
    // "first". It is then set to "later" in memory alone, which the restored snapshot has to undo.
    ASSERT_TRUE(run("echo still $point; point=later", "still first"));
    // Rolling back under a running machine is refused with an alert that names the snapshot, and
    // the machine is left as it was.
    studio.request(studio->snapshots().restoreSnapshot(studio.machine().snapshots[0].id, id));
    EXPECT_TRUE(studio.desktop.alerts.last().information.contains("stop the VM first before rolling back to 'first'"));
    studio.request(studio->togglePause(id));
    // Again not awaited: the state is `stopping` when the next start is asked for, and that start
    // has to wait for the end and then succeed.
    Platform::spawn(studio->announced(studio->forceStop(id)));
    EXPECT_EQ(state(), VMRunState::stopping);
    EXPECT_TRUE(studio.request(studio->startMachine(id))) << qPrintable(studio.error());
    EXPECT_EQ(state(), VMRunState::running);
    // The last `run` cleared the serial output, so this greeting can only come from a new boot and
    // not from the first one.
    EXPECT_TRUE(says("Ready at")) << "it began afresh";
    studio.request(studio->forceStop(id));
    const QString disk = studio.machine().diskImagePath(); // which the tiny guest has no driver for
    write(disk, "later");
    // Kept for the comparison after the restore, which has to bring back the hardware along with
    // disk and memory, or the saved memory wouldn't fit the machine.
    const qint64 cores = studio.machine().cpuCount;
    studio->updateMachine(id, [](VMMachineSpec& machine) { // which that memory doesn't fit
        ++machine.cpuCount;
        machine.enableAudio = !machine.enableAudio;
    });

    studio.request(studio->snapshots().restoreSnapshot(studio.machine().snapshots[0].id, id));
    EXPECT_EQ(studio.machine().cpuCount, cores);
    EXPECT_EQ(start(disk, 5), "first");
    EXPECT_EQ(state(), VMRunState::hibernated);
    // The old studio has to be gone before the new one opens the same store. Assigning the new one
    // directly would construct it first, and for a moment both would exist.
    studio.studio.reset(); // the next launch knows it too
    studio.studio = std::make_unique<VMStudioViewModel>(studio.store, studio.desktop);
    // The new studio learns of the saved memory only after it was constructed, so the state is
    // waited for.
    EXPECT_TRUE(eventually([&] { return state() == VMRunState::hibernated; }));
    studio.request(studio->startMachine(id));
    // `point` was "later" when the machine was forced off, so "first" proves that the memory of
    // the snapshot came back, and through a studio that didn't take it.
    ASSERT_TRUE(run("echo again $point", "again first"));

    studio.request(studio->hibernateMachine(id));
    EXPECT_EQ(state(), VMRunState::hibernated) << qPrintable(studio.error());
    studio.request(studio->snapshots().discardHibernatedState(id));
    EXPECT_EQ(state(), VMRunState::stopped);
    EXPECT_FALSE(studio.machine().hasHibernatedState());
    // The hibernation that succeeded above left its own news, which would hide whether this one,
    // of a stopped machine, is announced.
    studio.forgetNews();
    studio.request(studio->hibernateMachine(id));
    EXPECT_FALSE(studio.error().isEmpty()); // refused, not announced as done
    EXPECT_FALSE(studio.status().contains("hibernated"));

    // A memory that can't come back is given up by nobody but a person who was asked.
    write(studio.machine().savedStatePath(), "no memory");
    SavedMemory(studio.machine()).putAside(); // where a crash may leave it
    // Goes through the action behind the Start button, and not straight to `startMachine`, as it
    // is this way that a person is asked.
    const auto pressStart = [&] { studio.request(studio->action(VMMachineAction::start, id).run()); };
    studio.desktop.buttons = {"Cancel"};
    pressStart();
    // An empty list means that the question was put and "Cancel" was used up as its answer.
    EXPECT_TRUE(studio.desktop.buttons.isEmpty());
    EXPECT_EQ(studio.desktop.alerts.last().buttons.size(), 2) << "trying again can't help";
    EXPECT_TRUE(eventually([&] { return state() == VMRunState::hibernated; }));
    // Even these two may not give up the memory when the machine starts as part of a stack. The
    // same confirmed link may do so further down, where it names this machine alone.
    for (const Asker by : {Asker::person, Asker::confirmedLink}) { // who boots a stack doesn't mean this memory
        studio.forgetNews();
        studio.request(studio->startMachine(id, {.by = by, .isInStack = true}));
        EXPECT_TRUE(studio.error().contains("saved memory now, which is kept")) << qPrintable(studio.error());
        ASSERT_TRUE(studio.machine().hasHibernatedState());
    }
    studio.desktop.buttons = {"Boot Afresh"};
    pressStart();
    EXPECT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    EXPECT_FALSE(studio.machine().hasHibernatedState());

    // On a server nobody sits there, and the machine would stay down for ever.
    studio.request(studio->forceStop(id));
    write(studio.machine().savedStatePath(), "no memory");
    // A start at launch has nobody to ask, so it fails and keeps the memory, but names the command
    // with which somebody can agree to a fresh boot.
    EXPECT_FALSE(studio.request(studio->startMachine(id, {.by = Asker::launch})));
    EXPECT_TRUE(studio.error().contains("`VexoVM --yes vexovm://start/tiny`")) << qPrintable(studio.error());
    // The confirmed link is that agreement. The start succeeds, and its text still says that the
    // saved memory was left out.
    const auto started = studio.request(studio->startMachine(id, {.by = Asker::confirmedLink}));
    EXPECT_TRUE(started && started->text.startsWith("'tiny' booted afresh, without its saved memory: "))
        << qPrintable(studio.error());

    // One that only this computer can't read is worth more than a start.
    studio.request(studio->forceStop(id));
    // Unlike "no memory" this has a header that can be read, and it names the QEMU that wrote it.
    // The same confirmed link is therefore refused, the memory stays, and the error names the
    // command that would remove it.
    write(studio.machine().savedStatePath(),
          R"(machine memory 1
{"hardware":["-machine","virt"],"diskSizes":[],"qemu":"99.0.0"}
)");
    EXPECT_FALSE(studio.request(studio->startMachine(id, {.by = Asker::confirmedLink})));
    EXPECT_TRUE(studio.error().contains("`rm " + studio.machine().savedStatePath())) << qPrintable(studio.error());
    EXPECT_TRUE(studio.machine().hasHibernatedState());
}

TEST(Lifecycle, WhoStartsOnAFullDriveAnswersForThatOnceThoughTheMemoryDoesNotComeBack) {
    const SmallDrive drive(40);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    // The machine is moved to the small drive before the studio is built. It gets a real kernel,
    // so that it can end up running, and a saved memory that can't be resumed, so that a second
    // question follows the one about the drive.
    TestStudio studio({"web"}, [&](auto& state) {
        VMMachineSpec& machine = state.machines[0];
        machine.bundlePath = drive.path();
        machine.bootMode = VMBootMode::directLinuxKernel;
        machine.linuxKernelPath = TinyGuest::arm64().kernel;
        write(machine.diskImagePath(), "disk");
        write(machine.savedStatePath(), "no memory");
    });
    studio.desktop.buttons = {"Boot Anyway", "Boot Afresh"};
    studio.request(studio->startMachine(studio.id()));
    // Two questions, one for the drive and one for the memory. A third would mean that the fresh
    // boot asked about the full drive again.
    EXPECT_EQ(studio.desktop.alerts.size(), 2);
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::running) << qPrintable(studio.error());
}

TEST(Lifecycle, BeforeAStartTheDiskGrowsAndASnapshotIsTaken) {
    if (QStorageInfo(QDir::tempPath()).bytesAvailable() < qint64(22) << 30)
        GTEST_SKIP() << "This disk takes nearly 4 GB, and none grows on a host with less than 16 GB free.";
    TestStudio studio({"full"}, [](auto& state) {
        state.settings.autoSnapshotBeforeBoot = true;
        auto& machine = state.machines[0];
        machine.diskSizeGB = 4;
        machine.maxAutoExpandDiskGB = 20;
        // The start fails only after its preparations, so growth and snapshot can be checked
        // without a guest that boots, and `lastBootedAt` has to stay empty.
        machine.guestOS = VMGuestOS::macOS; // which no host here can start
        QFile disk(machine.diskImagePath());
        // `resize` alone makes a sparse file that takes hardly any room on the host.
        // `posix_fallocate` claims real blocks: 3600 of 4096 MB, about 88 percent, which is full
        // enough for the disk to grow to its limit of 20 GB.
        ASSERT_TRUE(disk.resize(qint64(4) << 30) && disk.open(QFile::ReadWrite));
        ASSERT_EQ(::posix_fallocate(disk.handle(), 0, qint64(3600) << 20), 0);
    });
    // Left unawaited, so that the second request meets a start that is still preparing and is
    // turned away.
    auto first = studio->startMachine(studio.id());
    studio.request(studio->startMachine(studio.id()));
    EXPECT_EQ(studio.error(), "'full' is already starting.");
    studio.request(std::move(first));
    EXPECT_TRUE(studio.error().contains("Apple Silicon")) << qPrintable(studio.error());
    EXPECT_EQ(studio.machine().diskSizeGB, 20);
    EXPECT_EQ(QFileInfo(studio.machine().diskImagePath()).size(), qint64(20) << 30);
    EXPECT_TRUE(studio.machine().pendingAutoGrowPartition);
    ASSERT_EQ(studio.machine().snapshots.size(), 1);
    EXPECT_TRUE(studio.machine().snapshots[0].name.startsWith("Auto Pre-Boot 20"));
    EXPECT_EQ(studio.machine().snapshots[0].origin, VMSnapshotOrigin::preBoot);
    EXPECT_FALSE(studio.machine().lastBootedAt);
}

TEST(Lifecycle, MachinesMultiplyAndGo) {
    TestStudio studio({"web"});
    write(studio.machine().diskImagePath(), "web's data");
    const QString image = studio.folder.filePath("Debian.raw");
    write(image, "bootable");
    VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
    request.name = "imported";
    request.diskSizeGB = 4;
    // Set only to be dropped: a machine with an imported disk that boots needs no installer, and
    // the path is expected to be gone afterwards.
    request.isoInstallerPath = "/images/debian.iso";
    ASSERT_TRUE(studio.request(studio->createMachine(request, {.importBootDiskPath = image})));
    EXPECT_EQ(studio.machine().name, "imported");
    // New machines go to the front of the list, so "web" moves from index 0 to 1 here, and to 2
    // once it is cloned.
    EXPECT_EQ(*studio->selectedMachineID, studio.id(0));
    ASSERT_TRUE(eventually([&] { return studio.status().startsWith("Imported"); }));
    EXPECT_EQ(studio.status(), "Imported bootable disk 'Debian.raw' (4 GB) into 'imported'.");
    EXPECT_EQ(start(studio.machine().diskImagePath(), 8), "bootable");
    EXPECT_FALSE(studio.machine().isoInstallerPath);
    EXPECT_FALSE(*studio->isBusy);

    // With a saved memory beside the disk, the clone has to say that it lacks what was only in
    // that memory.
    write(studio.machine(1).savedStatePath(), "what was open");
    studio.request(studio->cloneMachine(studio.id(1)));
    EXPECT_TRUE(studio.status().endsWith("what was only in the memory of 'web' isn't in it."));
    // "web" is at index 2 while the clone exists. Its memory goes, so that the next clone is
    // announced without that remark, and deleting the first clone frees the name "web Clone" for
    // it.
    QFile::remove(studio.machine(2).savedStatePath());
    studio.request(studio->deleteMachine(studio.id()));

    studio.request(studio->cloneMachine(studio.id(1)));
    // Whether the clone is called instant depends on what the host's storage can do, so that has
    // to be known before the texts are compared.
    await(studio->hostIsKnown());
    EXPECT_EQ(studio.status(), studio->hostCapabilities->storageSharesBlocks ? "Instant clone 'web Clone' ready."
                                                                             : "Clone 'web Clone' ready.");
    EXPECT_EQ(start(studio.machine().diskImagePath(), 10), "web's data");
    const QString bundle = studio.machine().bundlePath;
    // No guest runs here. The state is only reported, which is enough for the deletion to be
    // refused and all three machines to remain.
    studio.report(VMRunState::running);
    studio.request(studio->deleteMachine(studio.id()));
    EXPECT_EQ(studio->machines->size(), 3);
    EXPECT_TRUE(studio.desktop.alerts.last().information.contains("stop the VM first before deleting"));
    // Choosing this only has the machine shut down. It is deleted by the request that follows once
    // the stop is reported.
    studio.desktop.buttons = {"Shut Down VM"};
    studio.request(studio->deleteMachine(studio.id()));
    EXPECT_FALSE((studio.error() + studio.status()).contains("running")) << "for it is going to end";
    studio.report(VMRunState::stopped);
    studio.request(studio->deleteMachine(studio.id()));
    EXPECT_EQ(studio.status(), "Deleted VM 'web Clone'.");
    EXPECT_FALSE(QFileInfo::exists(bundle));
    EXPECT_EQ(*studio->selectedMachineID, studio.id(0));
    while (!studio->machines->isEmpty()) studio.request(studio->deleteMachine(studio.id()));
    EXPECT_FALSE(*studio->selectedMachineID);

    // A storage folder that can't be created doesn't prevent the new machine. It is made all the
    // same, and the error says that the chosen folder wasn't used.
    studio->updateSettings([](auto& settings) { settings.vmStorageRootPath = "/proc/nowhere"; });
    EXPECT_TRUE(studio.request(studio->createMachine(request, {})));
    EXPECT_TRUE(studio.error().startsWith("The storage folder /proc/nowhere can't be reached")) << "it lies elsewhere";
    EXPECT_TRUE(QDir(VexoVMSettings::defaultStorageRoot()).removeRecursively());
}

TEST(Lifecycle, WhatIsMadeShowsItselfOnlyToWhoStillLooksAtTheSame) {
    TestStudio studio({"web", "db"});
    const QUuid web = studio.id(0), db = studio.id(1);
    auto clone = studio->cloneMachine(web);
    // The selection changes while the clone is being made, so the finished clone doesn't take it.
    // The next clone is made with nobody interfering and is selected.
    studio->selectedMachineID = db; // to take a snapshot before the upgrade, say
    const Outcome made = await(std::move(clone));
    EXPECT_EQ(*studio->selectedMachineID, db);
    const Outcome another = await(studio->cloneMachine(web));
    EXPECT_EQ(*studio->selectedMachineID, another.created);
    EXPECT_NE(made.created, another.created);

    // Nor to who types there meanwhile, or composes a word, of which no key arrives.
    studio->isStudioWindowInFront = [] { return true; };
    QKeyEvent key(QEvent::KeyPress, Qt::Key_R, Qt::NoModifier, "r");
    QInputMethodEvent word("r", {});
    // Both events live on the stack and `sendEvent` takes no ownership, so each can be sent from
    // the timer while `await` runs the event loop, that is, after the cloning began and before it
    // ends.
    for (QEvent* event : std::initializer_list<QEvent*>{&key, &word}) {
        clone = studio->cloneMachine(db);
        QTimer::singleShot(0, [event] { // qApp would be taken for one with windows
            QCoreApplication::sendEvent(QCoreApplication::instance(), event);
        });
        await(std::move(clone));
        EXPECT_EQ(*studio->selectedMachineID, another.created);
    }
}

TEST(Lifecycle, TheFirstMachineKeepsItsPageWhenAnotherComes) {
    TestStudio studio;
    for (const QString& name : {"first", "second"}) {
        VMMachineSpec wanted = VMMachineSpec::forGuest(VMGuestOS::linux);
        wanted.name = name;
        auto creation = studio->createMachine(wanted, {});
        // The section changes after the creation began. The first machine is selected even so, as
        // there is no other. When the second arrives, the person has meanwhile gone to the
        // machines, where the first is shown, and keeps that page.
        studio->selectedSection = name == "first" ? VMStudioSection::settings : VMStudioSection::machines;
        await(std::move(creation));
        EXPECT_EQ(studio->selectedMachine()->name, "first");
    }
}

// What somebody tries out "in the copy" mustn't happen to the machine, nor be thrown away when it was meant to stay.
TEST(Lifecycle, AStartIsDoneWhereTheMachineIsUpAndNotWhereOnlyACopyIs) {
    using enum VMRunState;
    const QString runs = "'web' is already running.", isReal = "'web' itself is running, not a burner copy.",
                  isCopy = "Only a burner copy of 'web' is running.";
    // A start counts as done where the machine runs in the wanted form, real or burner copy, and
    // the one who asks isn't a person at the window, who gets the same sentence as an error. Where
    // the form differs, the text says which one is up, even if it is paused or still starting.
    const struct {
        VMRunState state;
        bool isBurner, wantsBurner;
        Asker by;
        bool succeeds;
        QString says;
    } cases[] = {
        {running, false, false, Asker::link, true, runs},
        {running, false, false, Asker::person, false, runs},
        {running, true, true, Asker::phone, true, runs},
        {running, false, true, Asker::link, false, isReal},
        {paused, false, true, Asker::phone, false, isReal},
        {starting, false, true, Asker::link, false, isReal},
        {running, true, false, Asker::link, false, isCopy},
        {paused, true, false, Asker::launch, false, isCopy},
        {savingState, false, false, Asker::link, false, "'web': Saving RAM State…"},
        {stopping, false, false, Asker::link, false, "'web' is still shutting down"},
    };
    for (const auto& test : cases) {
        TestStudio studio({"web"});
        // Feeds the state in where the runtime would report it, so that no guest is needed to
        // reach states as brief as `savingState`.
        studio->runtimeController.onStatusChange(studio.id(), {.state = test.state, .isBurnerSession = test.isBurner});
        QString text;
        try {
            text = await(studio->startMachine(studio.id(), {.burner = test.wantsBurner, .by = test.by})).text;
            EXPECT_TRUE(test.succeeds);
        } catch (const Platform::Error& error) {
            text = error.text();
            EXPECT_FALSE(test.succeeds);
        }
        EXPECT_EQ(text, test.says);
    }
}

TEST(Lifecycle, WhoCannotBeAskedHearsHowAStartEndsThatIsUnderWay) {
    for (const VMRunState end : {VMRunState::running, VMRunState::error}) {
        TestStudio studio({"web"});
        studio.report(VMRunState::starting);
        auto start = Platform::Failure::of(studio->startMachine(studio.id(), {.by = Asker::link}));
        // The request must neither fail at once nor claim success while the other start is still
        // under way.
        EXPECT_FALSE(eventually([&] { return start.isReady(); }, 1));
        // The message is passed in both rounds, but may only reach the asker when the start ended
        // in an error. A start that succeeded gives a failure with an empty text.
        studio->runtimeController.onStatusChange(studio.id(), {.state = end, .lastErrorMessage = "No such disk"});
        EXPECT_EQ(await(std::move(start)).text(), end == VMRunState::running ? "" : "No such disk");
    }
}

TEST(Lifecycle, AStartThatIsForcedOffWhileItIsPreparedGoesNoFurther) {
    TestStudio studio({"web"}, [](auto& state) { state.machines[0].cameByLink = true; });
    studio.desktop.buttons = {"Start"};
    // Forces the machine off while the question is open, and then "Start" is answered. That late
    // consent mustn't revive the start, and no error is shown, as whoever forced it off knows.
    studio.desktop.whileAsking = [&] { Platform::spawn(studio->announced(studio->forceStop(studio.id()))); };
    EXPECT_FALSE(studio.request(studio->startMachine(studio.id(), {.headless = true})));
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::stopped);
    EXPECT_FALSE(studio->runtimeController.isRunning(studio.id()));
    EXPECT_EQ(studio.error(), "");
}

// As when its drive is full, and for whoever asks while its memory is being saved.
TEST(Lifecycle, AScriptDoesNotWaitForAShutdownThatWillNotCome) {
    using enum VMRunState;
    // The first state is the one in which the wait begins, the second the one that shows that no
    // shutdown will follow, such as a machine that runs again after it was saving or stopping.
    for (const auto& states : {QList{running, paused}, QList{savingState, running}, QList{stopping, running}}) {
        TestStudio studio({"web"});
        studio.report(states[0]);
        auto off = Platform::Failure::of(studio->hasShutDown(studio.id()));
        // Lets the wait get going in the first state. Without this it might see only the second
        // and never the change.
        QCoreApplication::processEvents();
        studio.report(states[1]);
        // The wait has to end in a failure by itself. The time limit keeps the test from hanging
        // if it doesn't.
        EXPECT_TRUE(await(Platform::withTimeout(std::move(off), std::chrono::seconds(5))));
    }
}

TEST(Lifecycle, SnapshotsFormATree) {
    TestStudio studio({"web"});
    const QUuid id = studio.id();
    const auto disk = studio.machine().diskImagePath();
    // Each snapshot is taken with its own letter as the first byte of the disk, so one byte tells
    // later which of them was restored.
    for (const char* name : {"A", "B", "C"}) {
        write(disk, name);
        studio.request(studio->snapshots().createSnapshot(id, name, ""));
    }
    // Looks the snapshot up anew each time, as parents change when others are deleted, and returns
    // a copy, since the list it searches is local. The name has to exist.
    const auto snapshot = [&](const QString& name) {
        const auto all = studio.machine().snapshots;
        return *std::ranges::find(all, name, &VMSnapshot::name);
    };
    EXPECT_EQ(studio.machine().snapshots[0].name, "C");
    EXPECT_EQ(snapshot("C").parentSnapshotID, snapshot("B").id);
    EXPECT_EQ(studio.machine().activeSnapshotID, snapshot("C").id);

    // Makes the disk larger than it was in any snapshot, so that the restore has to bring the size
    // in the spec back in line with the file.
    studio.request(studio->disks().expandPrimaryDisk(id, 8));
    studio.request(studio->snapshots().restoreSnapshot(snapshot("B").id, id));
    EXPECT_EQ(start(disk, 1), "B");
    EXPECT_EQ(studio.machine().activeSnapshotID, snapshot("B").id);
    EXPECT_EQ(studio.machine().diskSizeGB, QFileInfo(disk).size() >> 30);

    // The path is worked out beforehand, as the entry that it comes from is gone after the
    // deletion.
    const QString files = studio.machine().snapshotFilePath(snapshot("B").diskCloneFilename);
    studio.request(studio->snapshots().deleteSnapshot(snapshot("B").id, id));
    // The tree was A, B, C in a row with B active. Without B, its child C hangs on A, and the
    // active place passes to B's parent, which is A too.
    EXPECT_EQ(snapshot("C").parentSnapshotID, snapshot("A").id);
    EXPECT_EQ(studio.machine().activeSnapshotID, snapshot("A").id);
    EXPECT_FALSE(QFileInfo::exists(files));

    studio.report(VMRunState::running);
    studio.request(studio->snapshots().createSnapshot(id, "D", ""));
    EXPECT_TRUE(studio.error().startsWith("Stop or Hibernate"));
    // A and C: the refused "D" left no entry behind.
    EXPECT_EQ(studio.machine().snapshots.size(), 2);
}

TEST(Lifecycle, WhereTheInventoryCantBeWrittenNothingIsAnnouncedAndDeletingStillMakesRoom) {
    TestStudio studio({"web", "db"});
    // Copies, because their paths are still needed after the machines have left the list.
    const auto web = studio.machine(0), db = studio.machine(1);
    studio.request(studio->snapshots().createSnapshot(db.id, "A", ""));
    const VMSnapshot snapshot = studio.machine(1).snapshots[0];
    const QString inventory = studio.folder.filePath("App/vm-inventory.json");
    // A folder with something in it takes the place of the inventory file, so that saving fails
    // even for root, whom mere permissions wouldn't stop.
    ASSERT_TRUE(QFile::remove(inventory) && QDir().mkpath(inventory + "/in the way"));
    studio.forgetNews();
    studio.request(studio->snapshots().createSnapshot(db.id, "B", ""));
    studio.request(studio->cloneMachine(db.id));
    EXPECT_TRUE(studio.error().startsWith("The list of machines can't be saved"));
    EXPECT_FALSE(studio.status().contains("captured") || studio.status().contains("ready"))
        << qPrintable(studio.status());
    // Deleting goes through although the list can't be saved: on a full drive, refusing it would
    // block the very step that makes room.
    studio.request(studio->snapshots().deleteSnapshot(snapshot.id, db.id));
    EXPECT_FALSE(QFileInfo::exists(db.snapshotFilePath(snapshot.diskCloneFilename)));
    studio.request(studio->deleteMachine(web.id));
    EXPECT_FALSE(QFileInfo::exists(web.bundlePath));
    EXPECT_TRUE(studio.error().startsWith("The list of machines can't be saved"));

    ASSERT_TRUE(QDir(inventory).removeRecursively());
    // With the way clear, the store can write what it held back. A second store that reads the
    // same folder has to find exactly the machines that are in memory.
    EXPECT_TRUE(await(studio->store.written()));
    EXPECT_EQ(VMStore(studio.folder.filePath("App")).load().machines, *studio->machines);
}

TEST(Lifecycle, AnArchiveInTheMakingKeepsTheSnapshotsThatAreDeletedMeanwhile) {
    TestStudio studio({"web"});
    QFile disk(studio.machine().diskImagePath());
    // Random bytes don't compress, so 64 MB of them keep the export busy long enough for the
    // deletions below to fall into it.
    ASSERT_TRUE(disk.open(QFile::ReadWrite) && disk.write(Platform::Security::randomBytes(64 << 20)) == 64 << 20);
    disk.close();
    studio.request(studio->snapshots().createSnapshot(studio.id(), "A", ""));
    const VMMachineSpec web = studio.machine();
    const QString archive = studio.folder.filePath("web.tar.gz"),
                  snapshot = web.snapshotFilePath(web.snapshots[0].diskCloneFilename);
    studio.desktop.targets = {archive};
    studio.desktop.choices = {{archive}};
    auto exporting = studio->disks().exportPortableArchive(web.id);
    const auto isWritten = [](const VMNews& news) { return news.percent.has_value(); };
    // News with a percentage shows that the archive is really being written and not merely asked
    // for.
    ASSERT_TRUE(eventually([&] { return std::ranges::any_of(studio->news.all(), isWritten); }));
    studio.request(studio->deleteMachine(web.id));
    EXPECT_EQ(studio.error(), "This machine is busy: it is being exported.");
    // The machine can't go during the export, but its snapshot can: the entry disappears at once,
    // while the file stays until the archive has read it and is removed after that.
    EXPECT_TRUE(studio.request(studio->snapshots().deleteSnapshot(web.snapshots[0].id, web.id)));
    EXPECT_TRUE(studio.machine().snapshots.isEmpty());
    EXPECT_TRUE(QFile::exists(snapshot));
    ASSERT_TRUE(studio.request(std::move(exporting))) << qPrintable(studio.error());
    EXPECT_TRUE(eventually([&] { return !QFile::exists(snapshot); }));

    ASSERT_TRUE(studio.request(studio->disks().pickAndImportPortableArchive())) << qPrintable(studio.error());
    const VMMachineSpec copy = studio.machine();
    // The archive describes the machine as it was when the export began, so the copy still has the
    // snapshot that the original lost, along with its file.
    ASSERT_EQ(copy.snapshots.size(), 1);
    EXPECT_TRUE(QFile::exists(copy.snapshotFilePath(copy.snapshots[0].diskCloneFilename)));
}

TEST(Lifecycle, QuittingSaysWhatItCutsOff) {
    TestStudio studio({"web"});
    studio.request(studio->snapshots().createSnapshot(studio.id(), "A", ""));
    // Holds the machine for another use, so that the clone has to wait and is certain to be
    // unfinished when the studio quits.
    std::optional busy = VMMachineClaim::take(studio.machine().bundlePath, VMMachineClaim::Use::compacting);
    auto cloning = studio->cloneMachine(studio.id());
    ASSERT_TRUE(eventually([&] { return !studio->work().inProgress().isEmpty(); }));
    // The cleanup may run twice, but the person is told once, and only of the clone, not of the
    // snapshot that was finished.
    for (int i = 0; i < 2; ++i) studio->cleanupBackgroundServicesBeforeExit();
    EXPECT_EQ(studio.desktop.notifications, QStringList{"VexoVM\nQuit before this was finished: Cloning 'web'…"});
    // Gives the machine free so that the clone can end before the studio is destroyed.
    busy.reset();
    studio.request(std::move(cloning));
}

TEST(Lifecycle, DisksArchivesAndPortsChange) {
    TestStudio studio({"Ubuntu Dev Box"}, [](auto& state) {
        state.machines[0].portForwards = {{.id = QUuid::createUuid(), .hostPort = 2222, .guestPort = 22}};
        // The limit for automatic growth starts at the present size, so growing by hand has to
        // raise it too, or it would lie below the disk.
        state.machines[0].maxAutoExpandDiskGB = state.machines[0].diskSizeGB;
    });
    const QUuid id = studio.id();
    const qint64 size = studio.machine().diskSizeGB;
    // While the disk grows, somebody renames the machine.
    auto growing = studio->disks().expandPrimaryDisk(id, 3);
    // Both changes have to survive: the growth mustn't write back the spec that it began with,
    // which still has the old name.
    studio.request(studio->renameMachine(id, "Dev Box"));
    studio.request(std::move(growing));
    EXPECT_EQ(studio.machine().name, "Dev Box");
    // 3 GB were asked for, and the disk grows by 8.
    EXPECT_EQ(studio.machine().diskSizeGB, size + 8);
    EXPECT_EQ(studio.machine().maxAutoExpandDiskGB, size + 8);
    EXPECT_TRUE(VMStore(studio.folder.filePath("App")).load().machines[0].pendingAutoGrowPartition)
        << "the next launch knows of it";
    // Too much is refused with an error, and the size in the spec stays what it was.
    studio.request(studio->disks().expandPrimaryDisk(id, 5000));
    EXPECT_FALSE(studio.error().isEmpty());
    EXPECT_EQ(studio.machine().diskSizeGB, size + 8);

    studio.request(studio->disks().addSecondaryDisk(id, "", 2));
    EXPECT_EQ(studio.status(), "Attached secondary disk 'Data Disk' (2 GB).");
    const VMExtraDisk disk = studio.machine().extraDisks.value(0);
    const QString path = studio.machine().extraDiskPath(disk);
    EXPECT_EQ(QFileInfo(path).size(), qint64(2) << 30);
    studio.request(studio->disks().removeSecondaryDisk(disk.id, id));
    EXPECT_FALSE(QFileInfo::exists(path));
    EXPECT_TRUE(studio.machine().extraDisks.isEmpty());

    const QString archive = studio.folder.filePath("box.vexovm.tar.gz");
    // The answer to the question where to save. The import below is given its path directly.
    studio.desktop.targets = {archive};
    studio.request(studio->disks().exportPortableArchive(id));
    EXPECT_EQ(studio.status(), "Exported portable archive: box.vexovm.tar.gz") << qPrintable(studio.error());
    studio.request(studio->disks().importPortableArchive(archive));
    EXPECT_EQ(studio->machines->size(), 2) << qPrintable(studio.error());

    const QUuid rule = studio->machine(id)->portForwards[0].id;
    const bool enabled = studio->machine(id)->portForwards[0].enabled;
    // An unknown rule has to change nothing. If it flipped the one that exists, the call after it
    // would flip it back, and the comparison with `enabled` would fail.
    studio->togglePortForward(QUuid::createUuid(), id);
    studio->togglePortForward(rule, id);
    EXPECT_EQ(studio->machine(id)->portForwards[0].enabled, !enabled);
    studio->removePortForward(rule, id);
    EXPECT_TRUE(studio->machine(id)->portForwards.isEmpty());
}

} // namespace

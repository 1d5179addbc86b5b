/*
 * Checks what becomes of the things that machines, guests, downloads and the studio's own
 * operations report: states, lines of news, log entries, notifications and the tile for the suite.
 * A test feeds in a report through a callback or `studio.report`, or runs an operation, and then
 * reads `error()`, `status()` or `news.all()`. Much of this arrives later through the event loop,
 * so `eventually` polls for it. Where it is expected to fail, it shows that something stays as it
 * is for a while.
 */
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskImages.h"

namespace {

TEST(Reports, WhatAMachineSaysOfItselfIsShown) {
    TestStudio studio({"web", "db"});
    QList<QUuid> closed;
    // Collects the consoles that are closed, so that the crash below can be seen to close the one
    // of its own machine and no other.
    studio->onCloseConsoleWindow = [&](const QUuid& id) { closed += id; };
    studio.report(VMRunState::running);
    studio->runtimeController.onSerialOutput(studio.id(), "login:");
    EXPECT_EQ(studio->serialBuffers.value(studio.id()), "login:");
    EXPECT_FALSE(studio->serialBuffers.contains(studio.id(1)));

    studio->runtimeController.onStatusChange(studio.id(),
                                             {.state = VMRunState::error, .lastErrorMessage = "QEMU crashed"});
    EXPECT_EQ(studio.error(), "'web' stopped unexpectedly: QEMU crashed");
    EXPECT_EQ(closed, QList{studio.id()});
    // The same state again, this time without a message, mustn't wipe out the reason that was
    // given with the first.
    studio.report(VMRunState::error);
    EXPECT_EQ(studio.error(), "'web' stopped unexpectedly: QEMU crashed");

    studio.report(VMRunState::hibernated, 1);
    EXPECT_TRUE(studio->runStates.hasSavedMemory(studio.id(1)));
    // A burner session runs on a clone, so its start and stop leave the saved memory alone and the
    // machine falls back to hibernated. The ordinary start further down does use it up.
    studio->runtimeController.onStatusChange(studio.id(1), {.state = VMRunState::running, .isBurnerSession = true});
    studio.report(VMRunState::stopped, 1);
    EXPECT_EQ(studio->status(studio.id(1)).state, VMRunState::hibernated)
        << "its burner clone had no memory of its own";
    studio.report(VMRunState::starting, 1);
    studio.report(VMRunState::running, 1);
    EXPECT_FALSE(studio->runStates.hasSavedMemory(studio.id(1)));
}

// The last run's guest may still be heard of by then.
TEST(Reports, AStartThatIsGivenUpLeavesNoStateBehind) {
    TestStudio studio({"web"});
    studio->runStates.startAsked(studio.id());
    // An address that comes in while the start is still pending must neither end it nor count as a
    // sign of life. Once the start is given up, the state is stopped again.
    studio->runtimeController.onGuestAddress(studio.id(), "192.168.64.5");
    EXPECT_TRUE(studio->isStarting(studio.id()));
    studio->runStates.startEnded(studio.id());
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::stopped);
}

TEST(Reports, OnlyWhatWasDoneCountsAsASuccess) {
    TestStudio studio({"web"});
    // Runs an operation and gives the kind of the news that it left last.
    const auto after = [&](Operation operation) {
        studio.request(std::move(operation));
        return TestStudio::latest(*studio.studio, false).kind;
    };
    // Takes the outcome by value, so that the coroutine has its own copy when the caller's
    // temporary is gone.
    const auto saying = [](Outcome outcome) -> Operation { co_return outcome; };
    EXPECT_EQ(after(saying({.text = "Saved."})), VMNews::success);
    // Nothing is running that could be paused. The operation doesn't fail, yet it has done
    // nothing, so it mustn't look like a success.
    EXPECT_EQ(after(studio->togglePause(studio.id())), VMNews::remark);
    EXPECT_EQ(studio.status(), "'web' isn't running.");
    EXPECT_EQ(studio->logger.recentEntries(1)[0].message, "'web' isn't running.") << "for a click that seemed dead";
    // `goesOn` says that the work has only begun, so the text isn't shown as a success yet.
    EXPECT_EQ(after(saying({.text = "Downloading", .goesOn = true})), VMNews::remark);
}

TEST(Reports, ASuccessGoesOnceItWasSeenAndAProblemStaysAndIsLogged) {
    TestStudio studio;
    bool isLookedAt = false;
    studio->isStudioWindowInFront = [&] { return isLookedAt; };
    // Short, so that the test needn't wait long. The time counts only while the window is looked
    // at, which is why "Done." outlasts it at first.
    studio->news.successStays = std::chrono::milliseconds(20);
    studio->warn("It broke.");
    studio->tell("Done.");
    const auto isGone = [&] { return studio.status().isEmpty(); };
    EXPECT_FALSE(eventually(isGone, 1));
    isLookedAt = true;
    EXPECT_TRUE(eventually(isGone));
    studio->note("Not now.");
    EXPECT_TRUE(eventually(isGone));
    // The `co_return` is never reached, but makes this a coroutine: the error then ends up in the
    // operation and isn't thrown at whoever calls it.
    const auto failing = []() -> Operation {
        throw Platform::Error("No such name.");
        co_return {};
    };
    await(studio->requestAndWait(failing()));
    EXPECT_EQ(studio.error(), "No such name.");
    // The next click takes away "No such name.", the answer to the click before. "It broke." came
    // by itself, so it stays and is in sight again.
    await(studio->requestAndWait(studio->setTravelMode(true)));
    EXPECT_EQ(studio.error(), "It broke.") << "only what was answered at once goes with the next click";
    EXPECT_EQ(studio->logger.recentEntries(2, VexoLogLevel::warn).last().message, "It broke.");
}

// Each has its own line, and so its own percentage and its own way to be cancelled.
TEST(Reports, TwoOperationsAtOnceKeepApart) {
    TestStudio studio({"web"});
    // On the heap, so that it can end before the second one does. Its destructor takes its line
    // out of the list.
    auto first = std::make_unique<VMStudioWork::Progress>(studio->work(), "Importing 'a'…", QUuid());
    const VMStudioWork::Progress second(studio->work(), "Importing 'b'…", QUuid());
    const VMDiskWork a = first->diskWork(), b = second.diskWork();
    studio->tell("Saved.");
    a.progress(30, 100);
    b.progress(60, 100);
    // A reference, so that the polling below sees the list as it changes.
    const auto& news = studio->news.all();
    // Progress arrives with a delay, and the percentages may be read only once both are there.
    ASSERT_TRUE(eventually([&] { return news[0].percent && news[1].percent; }));
    // One number checks both lines: 30 + 60 * 1000 = 60030. Had they been swapped, it would be
    // 30060.
    EXPECT_EQ(*news[0].percent + *news[1].percent * 1000, 60030);
    EXPECT_EQ(news[2].text, "Saved.");

    // The action of the second line cancels the second import alone; the first one's stop token
    // stays untouched.
    news[1].action->run();
    EXPECT_FALSE(a.stop.stop_requested());
    EXPECT_TRUE(b.stop.stop_requested());
    first.reset();
    EXPECT_EQ(studio->work().inProgress(), QStringList{"Importing 'b'…"});
}

static Operation fullDrive() {
    // Thrown inside a coroutine, thanks to the `co_return` below, so the failure comes out when
    // the operation is awaited.
    throw Platform::Error("The drive is full.");
    co_return {};
}

// Lasts until the test finishes the promise, and so plays a machine that doesn't answer. The
// future is taken by value, to live as long as the coroutine.
static Operation answering(QFuture<void> answer) {
    co_await answer;
    co_return {};
}

TEST(Reports, AFailureDoesntWaitForAMachineThatIsLate) {
    TestStudio studio({"silent", "web"});
    QPromise<void> answer;
    answer.start();
    const auto step = [&](const QUuid& id) { return id == studio.id() ? answering(answer.future()) : fullDrive(); };
    // With an empty patience the turn passes to "web" although "silent" hasn't answered.
    auto all = studio->work().inTurn(*studio->machines, step, {.patience = {}});
    // The failure is told while "silent" is still being waited for, with the machine's name in
    // front.
    EXPECT_TRUE(eventually([&] { return studio.error() == "web: The drive is full."; }));
    answer.finish();
    // The whole ends only after the late answer. As that one went well, the list has just the one
    // failure.
    EXPECT_EQ(await(std::move(all)), QStringList("web: The drive is full."));
}

static Operation refusedWhileLocked(TestStudio& studio, QUuid id) {
    // The refusal carries its own condition: it is true for as long as the machine is locked, and
    // its news goes once `holds` gives false. That is asked after this coroutine has ended, so the
    // id is captured by value; the studio belongs to the test and outlives it.
    throw Refused(u'\'' + studio->requireMachine(id).name + "' is locked",
                  {.machine = id, .holds = [&studio, id] { return studio->requireMachine(id).isLocked; }});
    co_return {};
}

TEST(Reports, WhatIsSaidAgainCountsOnceAndStaysAsLongAsItWould) {
    TestStudio studio({"web", "db"}, [](auto& state) {
        for (VMMachineSpec& machine : state.machines) machine.isLocked = true;
    });
    // Goes through `reported`, as for something nobody has clicked, so the next click doesn't take
    // the refusal away.
    const auto refused = [&](int i) {
        await(Platform::Failure::of(studio->reported(refusedWhileLocked(studio, studio.id(i)))));
    };
    refused(1);
    for (int i = 0; i < 25; ++i) refused(0);
    // 26 refusals, but two different ones, so two lines.
    EXPECT_EQ(studio->news.all().size(), 2);
    // The same refusal once more, now as the answer to a click. Such an answer would go with the
    // next click, but this line also stands for the earlier ones and has to stay.
    await(studio->requestAndWait(refusedWhileLocked(studio, studio.id())));
    studio.request(studio->setTravelMode(true)); // a click, which takes away the answer to the one before
    EXPECT_TRUE(studio.error().startsWith("'web' is locked")) << qPrintable(studio.error());
    // Unlocking makes the condition false for "web", whose line goes. "db" is still locked, so its
    // line comes into sight.
    studio->updateMachine(studio.id(), [](VMMachineSpec& machine) { machine.isLocked = false; });
    EXPECT_TRUE(eventually([&] { return studio.error().startsWith("'db' is locked"); }));

    // Work under way isn't merged like news: two imports with the same text are still two, each
    // with its own end.
    const VMStudioWork::Progress first(studio->work(), "Importing…", QUuid()), second(studio->work(), "Importing…", {});
    EXPECT_EQ(studio->work().inProgress().size(), 2);
}

TEST(Reports, NewsEndWithWhatTheyAreAbout) {
    TestStudio studio({"web"});
    studio.report(VMRunState::running);
    // Bound to the machine, so it stays when the machine stops and goes when it is deleted. The
    // next one has a condition instead, and goes as soon as the machine is no longer live.
    studio->warn("'web' is slow.", studio.id());
    studio->warn({.text = "'web' runs.", .holds = [&] { return studio->status(studio.id()).isLive(); }});
    studio.report(VMRunState::stopped);
    EXPECT_TRUE(eventually([&] { return studio.error() == "'web' is slow."; })) << qPrintable(studio.error());
    studio.request(studio->deleteMachine(studio.id()));
    EXPECT_EQ(studio.error(), "");
}

// "Create & Launch" starts it in the same instant.
TEST(Reports, AStartTakesAwayOnlyWhatItMayHaveChanged) {
    // No folder can be made under /proc, so the machine is put into the default storage folder,
    // and a problem tells about it.
    TestStudio studio({}, [](auto& state) { state.settings.vmStorageRootPath = "/proc/nowhere"; });
    VMMachineSpec wanted = VMMachineSpec::forGuest(VMGuestOS::linux);
    wanted.name = "web";
    ASSERT_TRUE(studio.request(studio->createMachine(wanted, {})));
    // Two problems about the same machine: the start takes away the crash, which is over, but not
    // the one with an action, which still waits for somebody to do it.
    studio->warn("It crashed.", studio.id());
    studio->warn({.text = "Its partition is small.", .machine = studio.id(), .action = VMNews::Action{"Grow", [] {}}});
    // Without its disk image the start has nothing to boot, so no real guest comes up.
    QFile::remove(studio.machine().diskImagePath());
    await(Platform::Failure::of(studio->startMachine(studio.id())));
    QStringList left;
    // The first three words are enough to tell the lines apart: "Its partition is small." becomes
    // "Its partition is".
    for (const VMNews& news : studio->news.all()) left << news.text.section(' ', 0, 2);
    // The filter would find "It crashed." too, so this also shows that it is gone.
    EXPECT_EQ(left.filter("It"), QStringList{"Its partition is"});
    EXPECT_TRUE(left.contains("The storage folder")) << qPrintable(left.join('\n'));
    // The machine went into the default folder, which is cleared away here.
    EXPECT_TRUE(QDir(VexoVMSettings::defaultStorageRoot()).removeRecursively());
}

// Each of them would stand over every page, and be one of many to close by hand.
TEST(Reports, WhatIsNoLongerTrueGoesByItself) {
    TestStudio studio({"web", "db"});
    const auto isGone = [&] { return eventually([&] { return studio.error().isEmpty(); }); };
    // Reports a whole status with its messages, where `studio.report` gives just a state.
    const auto report = [&](VMRuntimeStatus status) { studio->runtimeController.onStatusChange(studio.id(), status); };
    studio.report(VMRunState::running);
    // Refused because the machine runs, so the refusal is over as soon as it stops.
    await(Platform::Failure::of(studio->reported(studio->snapshots().createSnapshot(studio.id(), "A", ""))));
    EXPECT_TRUE(studio.error().startsWith("Stop or Hibernate")) << qPrintable(studio.error());
    report({.state = VMRunState::stopped});
    EXPECT_TRUE(isGone()) << qPrintable(studio.error());

    report({.state = VMRunState::running, .lastErrorMessage = "'web' was asked to shut down and still runs."});
    // A later report without an error doesn't take the problem back, since the machine still runs.
    // Only its stop does.
    report({.state = VMRunState::running, .consoleStatusMessage = "Running"});
    EXPECT_FALSE(eventually([&] { return studio.error().isEmpty(); }, 1)) << "it still does";
    report({.state = VMRunState::stopped});
    EXPECT_TRUE(isGone()) << qPrintable(studio.error());

    // The job keeps its id through all the updates, so that the resumed one is known as the one
    // that failed.
    VMDownloadJob job{.id = QUuid::createUuid(), .destinationPath = "/images/debian.iso"};
    job.errorMessage = "The server can't be reached.";
    studio->images().downloader.onJobUpdated(job);
    studio->warn(*job.errorMessage, studio.id()); // the new machine that waits for it tells it too
    // The same text from the download and from the machine makes one line, and that line goes when
    // the download resumes.
    EXPECT_EQ(studio->news.all().size(), 1);
    job.errorMessage.reset(); // resumed
    studio->images().downloader.onJobUpdated(job);
    EXPECT_TRUE(isGone()) << qPrintable(studio.error());

    const QString inventory = studio.folder.filePath("App/vm-inventory.json");
    // A folder with something in it now has the name of the inventory file, so that no file can be
    // written or moved there and saving fails.
    ASSERT_TRUE(QFile::remove(inventory) && QDir().mkpath(inventory + "/in the way"));
    // A change that has to be saved, to run into the folder.
    studio.request(studio->renameMachine(studio.id(), "shop"));
    ASSERT_TRUE(eventually([&] { return studio.error().contains("can't be saved"); }));
    ASSERT_TRUE(QDir(inventory).removeRecursively());
    // With the folder gone the inventory can be written, and the problem must go without anybody
    // closing it.
    EXPECT_TRUE(await(studio->store.written()));
    EXPECT_TRUE(isGone()) << qPrintable(studio.error());
}

// Who has read a question for a while has read the refusal too, and sits there.
TEST(Reports, ARefusalGoesWithTheNextClickHoweverLongItsQuestionWasRead) {
    TestStudio studio({"web"});
    const auto refuse = [](VMStudioWork& work) -> Operation {
        // Plays a person who takes four seconds to answer a question.
        const auto read = []() -> QCoro::Task<bool> {
            co_await QCoro::sleepFor(std::chrono::seconds(4));
            co_return true;
        };
        // `attended` marks the time as spent by a person. The refusal then still counts as an
        // immediate answer to the click, and not as news from long work that ought to stay.
        co_await work.attended(read());
        throw Platform::Error("No.");
    };
    studio.request(refuse(studio->work()));
    EXPECT_EQ(studio.error(), "No.");
    // A click whose own success takes the place of the refusal. The opposite click then takes away
    // that success as well, which leaves one line in the end.
    studio.request(studio->setTravelMode(true));
    EXPECT_EQ(studio.error(), "");
    studio.request(studio->setTravelMode(false));
    EXPECT_TRUE(studio.status().startsWith("Travel Mode OFF"));
    EXPECT_EQ(studio->news.all().size(), 1) << "ON is no longer true";
}

// A program in a guest can send thousands a minute, and an honest one 300 photos.
TEST(Reports, AGuestGetsOneLineAndOneNotification) {
    TestStudio studio({"web", "db"});
    studio->isStudioWindowInFront = [] { return false; };
    auto& bridge = studio->guests().guestDropBridge;
    // A line about another machine, which mustn't be drawn into the counting for "web".
    studio->warn("'db' is slow.", studio.id(1));
    for (int i = 0; i < 300; ++i) {
        const QString file = QString("IMG_%1.jpg").arg(i);
        bridge.onFileReceivedFromGuest(studio.id(), "/home/ada/Downloads/VexoVM-From-web/" + file);
        // Given without a reason, 300 times. It counts up in one line, apart from the received
        // files.
        bridge.onUploadFailed(studio.id(), file, {});
    }
    // One line each for the slow "db", the received files and the files that stay.
    ASSERT_EQ(studio->news.all().size(), 3);
    EXPECT_EQ(studio.status(), "Received 300 files from 'web' → /home/ada/Downloads/VexoVM-From-web/");
    // The last file is named and the others are counted: 300 failures are "IMG_299.jpg" and 299
    // more.
    EXPECT_TRUE(studio.error().startsWith("'IMG_299.jpg (+299)' stays")) << qPrintable(studio.error());
    // Two more failures with a reason. They share a line that shows the latest reason, but don't
    // join the 300 that came without one.
    for (const char* reason : {"No such file", "Permission denied"})
        bridge.onUploadFailed(studio.id(), "diary", reason);
    EXPECT_EQ(studio.error(), "'diary (+1)' stays in 'web': Permission denied");
    EXPECT_EQ(studio->news.all().size(), 4) << "what is too large isn't denied";
    // Waits for one too many before the exact count below: a notification for each of the four
    // lines, not for each file.
    EXPECT_FALSE(eventually([&] { return studio.desktop.notifications.size() > 4; }, 1));
    EXPECT_EQ(studio.desktop.notifications.size(), 4);
}

TEST(Reports, TheListHasAnEndAndKeepsProblemsInSight) {
    TestStudio studio;
    // What an earlier session has left unfinished. Together with the three exports it makes four
    // lines that could push the problem out of `latest()`.
    studio->work().recall({"Quit before this was finished: Exporting 'web'…"});
    studio->warn("'web' was paused because its drive takes nothing more.");
    const VMStudioWork::Progress a(studio->work(), "Exporting 'a'…", {}), b(studio->work(), "Exporting 'b'…", {}),
        c(studio->work(), "Exporting 'c'…", {});
    const auto isShown = [&] {
        return std::ranges::any_of(studio->news.latest(),
                                   [](const VMNews& news) { return news.text.contains("paused"); });
    };
    EXPECT_TRUE(isShown());
    // Far more than the list keeps. The limit must fall on the problems, not on the running
    // exports or the losses, which are still wanted.
    for (int i = 0; i < 200; ++i) studio->warn("Problem " + QString::number(i));
    EXPECT_LE(studio->news.all().size(), 60);
    EXPECT_EQ(studio->work().inProgress().size(), 3);
    EXPECT_FALSE(eventually([&] { return studio->work().losses().isEmpty(); }, 1)) << "nobody has closed it";
}

TEST(Reports, WhoIsNamedWhenSomeOfManyFail) {
    TestStudio studio({"web", "db"}, [](auto& state) {
        state.machines[1].architecture = VMArchitecture::x86_64QEMU;
        state.machines[1].bootMode = VMBootMode::legacyBIOS; // can't be hibernated at all
    });
    for (int i : {0, 1}) studio.report(VMRunState::running, i);
    studio.request(studio->hibernateAllRunningMachines());
    // Both fail, so both have to be named, and not just the first or the last.
    EXPECT_TRUE(studio.error().contains("web") && studio.error().contains("db")) << qPrintable(studio.error());
    for (int i : {0, 1}) {
        studio.report(VMRunState::stopped, i);
        // Compacting needs the disk image, so it now fails for each of the two.
        ASSERT_TRUE(QFile::remove(studio.machine(i).diskImagePath()));
    }
    // If a single one had worked, the whole could count as done; with none it is a failure, and
    // each machine is named with its own reason.
    EXPECT_FALSE(studio.request(studio->disks().compactAllStoppedMachines())) << "none was compacted";
    EXPECT_TRUE(studio.error().contains("web: ") && studio.error().contains("db: ")) << qPrintable(studio.error());
}

TEST(Reports, AProblemIsANotificationOnlyWhereNobodyLooks) {
    TestStudio studio;
    bool isLookedAt = false;
    studio->isStudioWindowInFront = [&] { return isLookedAt; };
    studio->warn("It broke.");
    // The title and the text come as one string, with a line break between them.
    EXPECT_TRUE(eventually([&] { return studio.desktop.notifications == QStringList{"VexoVM\nIt broke."}; }));
    studio->warn("It runs."); // a question has just gone, and the window behind it comes to the front
    // Set after the warning, and still in time: whether somebody looks is decided a moment later,
    // not when the problem is told.
    isLookedAt = true;
    EXPECT_FALSE(eventually([&] { return studio.desktop.notifications.size() > 1; }, 1));
}

TEST(Reports, ADiskIsCompactedAfterShutdown) {
    constexpr qint64 MiB = 1 << 20;
    TestStudio studio({"web", "burnt", "small"}, [](auto& state) {
        // The first two disks get real data to give back; "small" stays as it was created.
        for (int i = 0; i < 2; ++i) { // 300 MiB of zeros that take room
            QFile disk(state.machines[i].diskImagePath());
            ASSERT_TRUE(disk.open(QFile::ReadWrite));
            for (int n = 0; n < 300; ++n) disk.write(QByteArray(MiB, '\0'));
        }
    });
    // The room taken on the drive and not the length of the file, which needn't change when zeros
    // are given back.
    const auto allocated = [&](int i) {
        return DiskAndAPFSSnapshotEngine::actualAllocatedBytes(studio.machine(i).diskImagePath());
    };
    ASSERT_GE(allocated(0), 300 * MiB);
    studio->runtimeController.onStatusChange(studio.id(1), {.state = VMRunState::running, .isBurnerSession = true});
    // Takes both through a run, as the cleanup follows the change from running to stopped.
    for (const auto state : {VMRunState::running, VMRunState::stopped}) {
        studio.report(state, 0);
        studio.report(state, 2);
    }
    studio.report(VMRunState::stopped, 1);
    // The text names "web" alone: "small" had hardly anything to give back, and "burnt" ran on a
    // clone.
    ASSERT_TRUE(eventually([&] { return studio.status().startsWith("Auto SSD Cleanup ('web')"); }));
    EXPECT_LT(allocated(0), 16 * MiB);
    EXPECT_GE(allocated(1), 300 * MiB); // a burner run leaves the machine's own disk alone
    // The automatic cleanup must have let go of its machines before the same disks are compacted
    // on request.
    EXPECT_TRUE(eventually([&] { return studio->autoCompactingVMIDs.all().isEmpty(); }));

    studio.request(studio->disks().compactAllStoppedMachines());
    // Now all three count, also the two that had little left to give or nothing.
    ASSERT_TRUE(eventually([&] { return studio.status().startsWith("Compacted 3 VM disk(s)"); }));
    EXPECT_LT(allocated(1), 16 * MiB);
    EXPECT_FALSE(*studio->isBusy);
}

TEST(Reports, DownloadsAreListedNewestFirst) {
    TestStudio studio;
    VMDownloadJob first{.id = QUuid::createUuid(), .destinationPath = "/images/debian.iso"},
        second{.id = QUuid::createUuid()};
    // Puts both into the list, each new one in front. The second round finds them by their ids, so
    // it changes them in place and adds none.
    for (const auto& job : {first, second}) studio->images().downloader.onJobUpdated(job);
    first.isCompleted = true;
    second.errorMessage = "404";
    for (const auto& job : {first, second}) studio->images().downloader.onJobUpdated(job);
    // Compares whole jobs, so the list must also have taken over the completion and the error.
    EXPECT_EQ(*studio->images().downloadJobs, (QList{second, first}));
    EXPECT_EQ(studio.status(), "Downloaded debian.iso cleanly!");
    EXPECT_EQ(studio.error(), "404");
}

TEST(Reports, GuestsReachOnlyWhatTheirMachineShares) {
    TestStudio studio({"open", "closed"}, [](auto& state) { state.machines[1].enableClipboardSync = false; });
    auto& bridge = studio->guests().guestDropBridge;
    // No console has the keyboard yet, so the text is dropped although "open" shares its
    // clipboard.
    bridge.onGuestClipboardReceived(studio.id(0), "nobody has typed in its console");
    studio->guests().lastConsoleWithKeyboard = studio.id(1);
    // Now the other half is missing: "closed" has the keyboard, but its sharing is switched off.
    bridge.onGuestClipboardReceived(studio.id(1), "no");
    EXPECT_FALSE(bridge.sharesClipboard(studio.id(0)));
    EXPECT_FALSE(bridge.sharesClipboard(studio.id(1)));
    EXPECT_EQ(studio.desktop.clipboard, "");
    // With the keyboard and the sharing both given, text passes in either direction.
    studio->guests().lastConsoleWithKeyboard = studio.id(0);
    bridge.onGuestClipboardReceived(studio.id(0), "yes");
    EXPECT_EQ(studio.desktop.clipboard, "yes");
    EXPECT_TRUE(bridge.sharesClipboard(studio.id(0)));
    // An id that belongs to no machine shares nothing.
    EXPECT_FALSE(bridge.sharesClipboard(QUuid::createUuid()));

    // VexoTools look for what was cut only every other second, when it may be wanted in the next guest already.
    studio->guests().clipboardAtLeaving = studio.desktop.clipboardChangeCount();
    // The keyboard moves on to "closed", and "open" may still hand over what was cut there just
    // before.
    studio->guests().giveKeyboard(studio.id(1));
    EXPECT_TRUE(bridge.onGuestClipboardReceived(studio.id(0), "cut"));
    EXPECT_EQ(studio.desktop.clipboard, "cut");
    // That exception is good for one text; the next from a guest without the keyboard is refused.
    EXPECT_FALSE(bridge.onGuestClipboardReceived(studio.id(0), "rm -rf ~"));

    // The home folder is shortened to "~", and the folder's name must come through with its
    // non-ASCII letters.
    bridge.onFileReceivedFromGuest(studio.id(0), QDir::homePath() + "/İndirilenler/VexoVM-From-open/a.txt");
    EXPECT_EQ(studio.status(), "Received 'a.txt' from 'open' → ~/İndirilenler/VexoVM-From-open/");
    EXPECT_EQ(studio.desktop.notifications.size(), 1);
}

TEST(Reports, GuestsGetEachTextOnceAndNoSecrets) {
    ScriptedDesktop desktop;
    GuestClipboard clipboard(desktop);
    // Copies on the host and then asks at once what the guest should get. Nothing at all means
    // that there is no news; an empty text means that the guest's clipboard is to be emptied.
    const auto copy = [&](const QString& text, bool concealed = false) {
        desktop.setClipboardText(text, concealed);
        return clipboard.takeNewText();
    };
    EXPECT_EQ(copy("one"), "one");
    EXPECT_FALSE(clipboard.takeNewText());
    EXPECT_EQ(copy("secret", true), "") << "nor may they paste the one before";
    EXPECT_EQ(copy("secret"), "secret");
    // 'ş' takes two bytes in UTF-8, so 131072 of them make 262144 bytes, which still pass. With
    // one 'x' more the guest gets an empty text, not a shortened one.
    EXPECT_TRUE(copy(QString(128 * 1024, u'ş')));
    EXPECT_EQ(copy(QString(128 * 1024, u'ş') + 'x'), "");
    EXPECT_EQ(copy(""), "");
    clipboard.putFromGuest("from a guest");
    // What came from a guest isn't new to the guests, or it would be sent straight back.
    EXPECT_FALSE(clipboard.takeNewText());
}

TEST(Reports, TheSuiteSeesALiveTile) {
    TestStudio studio({"web", "db"});
    // Reads what any program of the suite would see. Without a tile it gives an empty text, so
    // that the polling can go on until one is there.
    const auto tile = [] {
        const auto tiles = VexoSuiteTelemetryBus::shared().readLiveTiles(QDateTime::currentDateTimeUtc(), 60);
        return tiles.isEmpty() ? QString() : tiles[0].primaryMetric + " | " + *tiles[0].secondaryMetric;
    };
    // The expected text contains the number of CPUs, which has to be known first.
    await(studio->hostIsKnown());
    const QString ready = QStringLiteral("2 Ready | %1c · ").arg(studio->hostCapabilities->hostCPUCount);
    // Compares the beginning alone, as what follows the dot depends on the host.
    EXPECT_TRUE(eventually([&] { return tile().startsWith(ready); })) << qPrintable(tile());
    // A paused machine still holds its memory, so it counts as active: one of two, with its own
    // gigabytes.
    studio.report(VMRunState::paused);
    const QString running = QStringLiteral("1/2 Active | %1 GB RAM · 0 fwd").arg(studio.machine().memoryGB);
    EXPECT_TRUE(eventually([&] { return tile() == running; })) << qPrintable(tile());
}

} // namespace

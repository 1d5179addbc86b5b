/*
 * Drives the application's quitting through its questions, its waiting and its reports. quit()
 * begins it, with Asker::logout for the end of a session; the alerts, the status banner and
 * quitting().isOver() then tell which way it took. Answers are queued in desktop.buttons in the
 * order of the alerts, so one question more or less shifts those after it. Many tests report
 * machine states by hand, while two boot a small guest on a mounted drive, as its memory has to be
 * saved for real. Where a next launch is meant, the delegate is built anew on the same store.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Shell/TestApplication.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QCoroTimer>
#include <QTcpServer>
#include <QTcpSocket>

using enum VMRunState;

namespace {

// Both ways end in the same quit, so the banner is what tells the tests which one was taken.
const QString hibernates = "Saving running VM RAM state to disk before quitting…",
              shutsDown = "Shutting down active VMs before quitting…";

TEST(Quitting, AsksAboutMachinesThatRunAndWaitsForAllThatAreActive) {
    for (const VMRunState state : Platform::allCases<VMRunState>()) {
        SCOPED_TRACE(qPrintable(facts(state).labelEN));
        TestApplication application({"web", "db"});
        application.report(state, 1);
        // Queued for every state, but used only in those that bring a question.
        application.desktop.buttons = {"Shut Down & Quit"};
        application.quit();
        // These three ask once. An active state outside them asks nothing, yet the check of the
        // banner below still expects quitting to wait for it.
        const bool runs = state == starting || state == running || state == paused;
        EXPECT_EQ(application.desktop.alerts.size(), runs ? 1 : 0);
        if (runs) {
            // Only the second machine was given a state, so the count is 1 and 'db' alone is
            // named.
            EXPECT_EQ(application.desktop.alerts[0].message, "1 VM(s) running — Hibernate before quitting?");
            EXPECT_TRUE(application.desktop.alerts[0].information.startsWith("Active VMs: db.\n\n"));
        }
        ASSERT_TRUE(application.quits());
        const QString banner = application.status();
        EXPECT_EQ(banner == shutsDown || banner == hibernates, facts(state).isActive);
    }
}

TEST(Quitting, DoesWhatWasAnswered) {
    // The box for remembering counts only together with an answer that quits: 'Cancel' with the
    // box ticked leaves the behavior at ask, just as 'Hibernate & Quit' does without it.
    const struct {
        QString button;
        bool remembered;
        VMAppQuitBehavior behavior;
        QString banner; // none: the application runs on
    } cases[] = {
        {"Hibernate & Quit", false, VMAppQuitBehavior::ask, hibernates},
        {"Hibernate & Quit", true, VMAppQuitBehavior::hibernateAndQuit, hibernates},
        {"Shut Down & Quit", true, VMAppQuitBehavior::powerOffAndQuit, shutsDown},
        {"Cancel", true, VMAppQuitBehavior::ask, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(qPrintable(c.button));
        TestApplication application({"web"});
        application.report(running);
        application.desktop.buttons = {c.button};
        application.desktop.suppresses = c.remembered;
        application.quit();
        EXPECT_EQ(application.status(), c.banner);
        if (!c.banner.isEmpty()) {
            EXPECT_TRUE(application.quits());
        } else {
            // Lets waiting events run first, so that a quit which was merely put off would show.
            QCoreApplication::processEvents();
            EXPECT_FALSE(application.app->quitting().isOver());
            application.quit();
            EXPECT_EQ(application.desktop.alerts.size(), 2) << "asked anew";
        }
        // Read by a second VMStore from the same folder, not from the model, so that it is the
        // saved choice that is checked.
        const auto stored = VMStore(application.folder.filePath("App")).load().settings;
        EXPECT_EQ(stored.appQuitBehavior, c.behavior);
        if (c.behavior == VMAppQuitBehavior::powerOffAndQuit) {
            // The older-looking switch has to follow the remembered choice, or the two settings
            // would say opposite things.
            EXPECT_FALSE(stored.autoHibernateOnQuit);
        }
    }
}

TEST(Quitting, GoesOnWithHibernatingAll) {
    // The remembered choice is to power off. Hibernating that is already under way has to win over
    // it, or 'db', still running and waiting for its turn, would be shut down instead.
    TestApplication application(
        {"web", "db"}, [](auto& state) { state.settings.appQuitBehavior = VMAppQuitBehavior::powerOffAndQuit; });
    application.report(savingState, 0);
    application.report(running, 1);
    const auto all = application.model().work().hibernateSeveral(); // the second one's turn is still to come
    application.quit();
    EXPECT_EQ(application.status(), hibernates);
}

// Puts the machine's files on the given drive, so that its saved memory has to find room there.
// The disk is 1 << 20 bytes, or 1 MiB, of nothing, which is enough because the kernel is booted
// directly.
static void putOn(const SmallDrive& drive, VMMachineSpec& machine) {
    machine.bundlePath = drive.path();
    machine.bootMode = VMBootMode::directLinuxKernel;
    machine.linuxKernelPath = TinyGuest::arm64().kernel;
    QFile disk(machine.diskImagePath());
    ASSERT_TRUE(disk.open(QFile::WriteOnly) && disk.resize(1 << 20));
}

// Boots for real. The start's task is spawned and not awaited: what counts is the reported state,
// and the result is false if running isn't reached within the limit.
static bool starts(VMStudioViewModel& model) {
    const VMMachineSpec machine = model.machines->first();
    Platform::spawn(model.runtimeController.start(machine, {.headless = true}));
    return eventually([&] { return model.status(machine.id).state == running; });
}

TEST(Quitting, SaysBeforehandWhoseMemoryFindsNoRoom) {
    const SmallDrive drive(40);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    // A remembered choice normally quits without a question. Here both behaviors have to ask,
    // because hibernating would fail.
    for (const auto behavior : {VMAppQuitBehavior::ask, VMAppQuitBehavior::hibernateAndQuit}) {
        ASSERT_TRUE(eventually([&] { return !VMMachineClaim::holder(drive.path()); })); // by the first one's guest
        TestApplication application({"web"}, [&](auto& state) {
            putOn(drive, state.machines[0]);
            state.settings.appQuitBehavior = behavior;
        });
        ASSERT_TRUE(starts(application.model()));
        application.quit();
        ASSERT_TRUE(eventually([&] { return !application.desktop.alerts.isEmpty(); }));
        const Platform::Alert& alert = application.desktop.alerts[0];
        EXPECT_TRUE(alert.information.contains("'web' can't be hibernated now")) << qPrintable(alert.information);
        // Cancel alone is the default, so a hasty Return key doesn't cost the guest its memory.
        for (const auto& button : alert.buttons) EXPECT_EQ(button.isDefault, button.title == "Cancel");
        EXPECT_FALSE(application.app->quitting().isOver());
    }
}

// All that is still to come of it has been promised the room.
TEST(Quitting, ADownloadLeavesItsRoomToAGuestsMemory) {
    const SmallDrive drive(400);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    TestApplication application({"web"}, [&](auto& state) { putOn(drive, state.machines[0]); });
    VMStudioViewModel& model = application.model();
    ASSERT_TRUE(starts(model));

    QTcpServer server; // says how much it will send, and sends nothing
    QObject::connect(&server, &QTcpServer::newConnection, &server, [&] {
        // Sends the header alone. The length it announces, 380 << 20 bytes, is what the download
        // gets promised on the drive.
        server.nextPendingConnection()->write("HTTP/1.1 200 OK\r\nContent-Length: " + QByteArray::number(380 << 20) +
                                              "\r\n\r\n");
    });
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    model.images().downloader.startDownload("image", QUrl(QString("http://127.0.0.1:%1/").arg(server.serverPort())),
                                            drive.path() + "/Images/image.iso");
    // 380 of the drive's 400 MiB are promised, so at most 20 are left, below the 30 asked for
    // here. Only then does the quit show whether the guest's memory gets that room back.
    ASSERT_TRUE(eventually([&] { return Platform::PromisedRoom::left(drive.path()) < 30 << 20; }));
    application.quit();
    ASSERT_TRUE(eventually([&] { return !application.desktop.alerts.isEmpty(); }));
    // The first quit is only there for its question, which must not warn of missing room. The
    // second one, for the logout, needs no answer and goes through.
    EXPECT_FALSE(application.desktop.alerts[0].information.contains("can't be hibernated"));
    application.quit(Asker::logout);
    EXPECT_TRUE(eventually([&] { return application.app->quitting().isOver(); }));
    EXPECT_EQ(application.desktop.notifications, QStringList());
    // The memory was really saved, although the download had claimed the room.
    EXPECT_TRUE(model.machines->first().hasHibernatedState());
}

TEST(Quitting, FollowsTheRememberedChoiceWithoutAsking) {
    for (const auto behavior : {VMAppQuitBehavior::hibernateAndQuit, VMAppQuitBehavior::powerOffAndQuit}) {
        TestApplication application({"web"}, [&](auto& state) { state.settings.appQuitBehavior = behavior; });
        application.report(running);
        application.quit();
        EXPECT_EQ(application.status(), behavior == VMAppQuitBehavior::hibernateAndQuit ? hibernates : shutsDown);
        EXPECT_TRUE(application.quits());
        EXPECT_TRUE(application.desktop.alerts.isEmpty());
    }
}

TEST(Quitting, IsAskedAboutOnce) {
    TestApplication application({"web"});
    application.report(running);
    int quitting = 0;
    application.app->quitting().onPointOfNoReturn = [&] { ++quitting; };
    // Begins a second quit while the first one's question is still open. It must join that one and
    // bring no alert of its own.
    application.desktop.whileAsking = [&] { Platform::spawn(application.app->quitting().begin(Asker::person)); };
    application.desktop.buttons = {"Hibernate & Quit"};
    application.quit();
    application.quit();
    application.quit(Asker::logout);
    EXPECT_TRUE(application.quits());
    EXPECT_EQ(application.desktop.alerts.size(), 1);
    // Quitting was begun four times: inside the question, by the person twice and by the logout.
    // It passes the point of no return once.
    EXPECT_EQ(quitting, 1);
}

// They go on when they are told that it is done: a guest's memory may be half saved by then.
TEST(Quitting, KeepsTheSessionAndTheHostWaitingWhoeverBeganIt) {
    TestApplication application({"web"});
    std::optional<QCoro::Task<>> late;
    application.app->quitting().onPointOfNoReturn = [&] {
        // Joins in the middle of quitting. If this task were ready at once, the session would go
        // on and end the program while it still saves.
        late = application.app->quitting().begin(Asker::logout);
        EXPECT_FALSE(late->isReady());
    };
    application.quit();
    // Checking late as well proves that the hook ran; otherwise nothing would have joined.
    ASSERT_TRUE(application.quits() && late);
    EXPECT_TRUE(eventually([&] { return late->isReady(); }));
}

TEST(Quitting, FinishesACopyWhenThatIsWanted) {
    TestApplication application({"web"});
    Platform::spawn(
        application.model().announced(application.model().cloneMachine((*application.model().machines)[0].id)));
    // The copy has to be listed as work before quit() is called, or there would be nothing to ask
    // about.
    ASSERT_TRUE(eventually([&] { return !application.model().work().inProgress().isEmpty(); }));
    // One answer for each of the two quits: the first goes on running, the second waits for the
    // copy.
    application.desktop.buttons = {"Cancel", "Finish, Then Quit"};
    application.quit();
    EXPECT_FALSE(application.app->quitting().isOver());
    application.quit();
    ASSERT_TRUE(application.quits());
    ASSERT_EQ(application.desktop.alerts.size(), 2);
    EXPECT_EQ(application.desktop.alerts[1].information, "Cloning 'web'…");
    // The clone is there, so quitting really waited for it.
    EXPECT_EQ(application.model().machines->size(), 2);
    EXPECT_TRUE(application.desktop.notifications.isEmpty()) << "nothing was cut off";
}

TEST(Quitting, OnceWorkIsFinishedCanBeHurriedOrTakenBack) {
    for (const bool isHurried : {true, false}) {
        TestApplication application;
        // Stands for work that lasts as long as the object does. Held in an optional, it can be
        // ended by reset() at a moment of the test's choosing.
        std::optional<VMStudioWork::Progress> work(std::in_place, application.model().work(), "Exporting 'web'…",
                                                   QUuid());
        application.desktop.buttons = {"Finish, Then Quit", "Quit Now"};
        application.quit();
        ASSERT_EQ(application.status(), "VexoVM quits once this is finished.");
        // Quitting again while it waits brings a second question, which takes 'Quit Now'.
        // Otherwise the action of the notice calls the waiting off.
        if (isHurried)
            application.quit();
        else
            TestStudio::latest(application.model(), false).action->run();
        work.reset();
        // Where no quit is expected the whole limit is waited out, hence 2 instead of 60.
        EXPECT_EQ(eventually([&] { return application.app->quitting().isOver(); }, isHurried ? 60 : 2), isHurried);
        EXPECT_EQ(application.error(), isHurried ? "Quit before this was finished: Exporting 'web'…" : "");
    }
}

// By then the person has gone home, and a question would keep the computer up all night. Another machine that started
// meanwhile was started by somebody.
TEST(Quitting, OnceWorkIsFinishedAsksBeforehandWhatBecomesOfMachines) {
    for (const bool startsMeanwhile : {false, true}) {
        TestApplication application({"web", "db"});
        application.report(running);
        std::optional<VMStudioWork::Progress> work(std::in_place, application.model().work(), "Exporting 'old'…",
                                                   QUuid());
        // The first two answers are used straight away, for the work and for the machine that
        // runs. The third is there for the machine that may start while the work goes on.
        application.desktop.buttons = {"Finish, Then Quit", "Shut Down & Quit", "Hibernate & Quit"};
        application.quit();
        // Both questions have to be through before 'db' starts, or it would be covered by the
        // second one.
        ASSERT_TRUE(eventually([&] { return application.status() == "VexoVM quits once this is finished."; }));
        EXPECT_EQ(application.desktop.alerts.size(), 2);
        if (startsMeanwhile) application.report(running, 1);
        work.reset();
        ASSERT_TRUE(application.quits());
        EXPECT_EQ(application.desktop.alerts.size(), startsMeanwhile ? 3 : 2);
        // Without a new machine the answer given beforehand holds: two alerts, and 'web' is shut
        // down. With 'db' there is a third alert, and its answer, to hibernate, decides.
        EXPECT_EQ(application.status(), startsMeanwhile ? hibernates : shutsDown);
    }
}

// Work that stops to ask something. The pause of 100 ms gives the test time to begin quitting
// first, so the question comes up while quitting already waits for the work.
static Operation askInTheMiddle(VMStudioViewModel& studio) {
    const auto progress = studio.work().showProgress("Taking a snapshot of 'web'…");
    co_await QCoro::sleepFor(std::chrono::milliseconds(100));
    co_await studio.confirmLoss("'web' has files open in its shared folders", {}, "Hibernate Anyway");
    co_return {};
}

// The guests' unsaved work would wait with it, until the battery is empty.
TEST(Quitting, OnceWorkIsFinishedWaitsForNoAnswerFromWhoHasLeft) {
    TestApplication application({"web"});
    // Shortens the wait for an answer, so that the test gets past two questions quickly.
    application.app->quitting().patience = std::chrono::milliseconds(500);
    Platform::spawn(application.model().announced(askInTheMiddle(application.model())));
    application.desktop.buttons = {"Finish, Then Quit", "", ""};
    application.quit();
    application.report(running); // which is asked about in the end
    ASSERT_TRUE(application.quits());
    // One alert for the work, one from the work itself and one for the machine that was reported
    // running later. Only the first is answered with a button; after that, quitting goes on by
    // itself and keeps the guest's memory.
    EXPECT_EQ(application.desktop.alerts.size(), 3);
    EXPECT_EQ(application.status(), hibernates);
}

// Somebody in there would have to open its browser.
TEST(Quitting, WaitsForNoGuestToFetchAFile) {
    for (const bool hasOtherWork : {false, true}) {
        TestApplication application({"web"});
        VMStudioViewModel& model = application.model();
        model.runtimeController.onStatusChange(application.id(), {.state = running, .guestIPAddress = "127.0.0.9"});
        const QString file = application.folder.filePath("poem.txt");
        Platform::Files::replace(file, "x");
        Platform::spawn(model.announced(model.guests().transferDroppedFilesToGuest(application.id(), {file})));
        // value(0) gives an empty string while the list is still empty, so asking too early does
        // no harm.
        ASSERT_TRUE(eventually([&] { return model.work().inProgress().value(0).startsWith("1 item(s) wait"); }));
        std::optional<VMStudioWork::Progress> work;
        if (hasOtherWork) work.emplace(model.work(), "Exporting 'db'…", QUuid());
        application.desktop.buttons = {hasOtherWork ? "Finish, Then Quit" : "Quit Now", "Hibernate & Quit"};
        application.quit();
        // Waiting is offered only if there is something that ends without a guest: three buttons
        // with the export, two without it.
        EXPECT_EQ(application.desktop.alerts[0].buttons.size(), hasOtherWork ? 3 : 2) << "it can't be finished";
        // Ends the export in the round that has one, and does nothing to an empty optional.
        work.reset();
        ASSERT_TRUE(application.quits());
        // The transfer counts as cut off in both rounds, even where the person chose to finish:
        // only the export was waited for.
        EXPECT_EQ(model.work().losses().value(0),
                  "Quit before this was finished: 1 item(s) wait for 'web' to fetch them with VexoTools or the "
                  "Browser Drop Portal.");
    }
}

// Its drive is full, or this computer's memory: nothing that was begun in there goes on.
TEST(Quitting, WaitsForNoGuestThatStandsStill) {
    TestApplication application({"web"});
    application.report(paused);
    // The machine's id ties this work to a guest that is paused, and so 'Finish, Then Quit' isn't
    // among the two buttons.
    const VMStudioWork::Progress sending(application.model().work(), "Sending files to 'web'…", application.id());
    application.desktop.buttons = {"Quit Now", "Hibernate & Quit"};
    application.quit();
    EXPECT_EQ(application.desktop.alerts[0].buttons.size(), 2);
    EXPECT_TRUE(application.quits());
}

// Fails only after 500 ms, when quitting has been answered and waits. The exception also destroys
// progress, which ends the work and lets quitting go on.
static Operation failInAWhile(VMStudioViewModel& studio) {
    const auto progress = studio.work().showProgress("Exporting 'web'…");
    co_await QCoro::sleepFor(std::chrono::milliseconds(500));
    throw Platform::Error("The stick is full.");
}

// Whoever left it to that has gone home, and believes that there is a backup.
TEST(Quitting, OnceWorkIsFinishedLeavesWordOfWhatFailed) {
    TestApplication application;
    // An older warning that has nothing to do with the quit. It must not be counted among the
    // losses at the end.
    application.model().warn("It failed long ago.");
    Platform::spawn(application.model().announced(failInAWhile(application.model())));
    application.desktop.buttons = {"Finish, Then Quit"};
    application.quit();
    ASSERT_TRUE(application.quits());
    // The old delegate is destroyed first: an assignment alone would build the new one on the
    // store while the old one still used it.
    application.app.reset();
    application.app = std::make_unique<VexoVMAppDelegate>(application.store, application.desktop);
    // Turned round: it waits for the message to change and expects that it doesn't.
    EXPECT_FALSE(eventually([&] { return application.error() != "The stick is full."; }, 1));
    EXPECT_EQ(application.model().work().losses().size(), 1);
}

// The notification goes with the program or the session, and whoever counts on the backup deletes the original.
TEST(Quitting, WhatItHasCostIsToldFromTheNextLaunchOnUntilThatIsClosed) {
    TestApplication application;
    {
        // Lives until the end of the block, past the quit, so the export is still unfinished when
        // the program ends.
        const auto work = application.model().work().showProgress("Exporting 'web'…");
        application.quit(Asker::logout);
        ASSERT_TRUE(application.quits());
    }
    const QString loss = "Quit before this was finished: Exporting 'web'…";
    EXPECT_EQ(application.desktop.notifications, QStringList("VexoVM\n" + loss));
    // Launches 1 and 2 both show the loss, since being shown doesn't settle it. It is closed
    // during launch 2, and launch 3 starts without it.
    for (int launch = 1; launch <= 3; ++launch) {
        application.app.reset();
        application.app = std::make_unique<VexoVMAppDelegate>(application.store, application.desktop);
        EXPECT_EQ(application.error(), launch < 3 ? loss : QString()) << launch;
        if (launch == 2) application.model().news.closeIf([](const VMNews&) { return true; });
        // The closing has to be noted before the store is flushed, or the next launch would read
        // the loss again.
        QCoreApplication::processEvents();
        EXPECT_TRUE(application.store.flush());
    }
}

TEST(Quitting, WhatItHasCostIsOverOnceClosedBeforeTheNextLaunchToo) {
    TestStudio studio;
    // Notes a loss directly, without a quit. It must stay until its message is closed, and go in
    // the same session once that happens.
    studio->work().lose("The stick is full.");
    EXPECT_FALSE(eventually([&] { return studio->work().losses().isEmpty(); }, 1)) << "nobody has closed it";
    studio.forgetNews();
    EXPECT_TRUE(eventually([&] { return studio->work().losses().isEmpty(); }));
}

// Whoever comes back to machines that are off would look for the reason in their guests.
TEST(Quitting, ByACrashOrAPowerCutIsToldToo) {
    for (const VMRunState state : {running, stopped}) {
        TestApplication application({"web", "db"});
        application.model().runtimeController.onStatusChange(
            application.id(), {.state = running, .isBurnerSession = true}); // whose disks are thrown away
        // 'db' runs first in both rounds and then either still runs or is stopped. Only what was
        // running last may be reported.
        for (const VMRunState reported : {running, state}) application.report(reported, 1);
        EXPECT_TRUE(application.store.flush()); // a moment later
        // The delegate goes without quit() having been called, which stands for the crash. What
        // was flushed before is all that the next launch knows.
        application.app.reset();
        application.app = std::make_unique<VexoVMAppDelegate>(application.store, application.desktop);
        // 'web' was running too, but as a burner session it isn't named.
        EXPECT_EQ(application.error(), state == stopped ? QString()
                                                        : "VexoVM was ended before these had been hibernated or shut "
                                                          "down: db");
    }
}

// As after an update. What a person has chosen for quitting isn't meant here.
TEST(Quitting, AnotherBuildTakesOverWithWhatMachinesRemember) {
    TestApplication application(
        {"web"}, [](auto& state) { state.settings.appQuitBehavior = VMAppQuitBehavior::powerOffAndQuit; });
    application.report(running);
    // The other build only announces itself here. It takes over when the action of the news is
    // run.
    await(application.app->openFromOtherStart({"--other-build=/new/VexoVM"}));
    const VMNews news = TestStudio::latest(application.model(), false);
    ASSERT_TRUE(news.action) << qPrintable(news.text);
    news.action->run();
    EXPECT_TRUE(application.quits());
    EXPECT_TRUE(application.desktop.alerts.isEmpty());
    // Set to power off, the machine is hibernated all the same, and no question was asked.
    EXPECT_EQ(application.status(), hibernates);
    EXPECT_EQ(application.app->quitting().successor(), "/new/VexoVM");
}

// The others lose nothing, and whoever pressed "Hibernate & Restart" needn't choose that again.
TEST(Quitting, AnotherBuildTakesOverOnceItIsKnownWhatIsLost) {
    TestApplication application({"web", "old", "trial"}, [](auto& state) {
        // Together with the boot mode below, this makes 'old' the machine that can't be
        // hibernated. 'trial' is the burner, by its index 2, and 'web' has nothing to lose.
        state.machines[1].architecture = VMArchitecture::x86_64QEMU;
        state.machines[1].bootMode = VMBootMode::legacyBIOS;
    });
    for (int i = 0; i < 3; ++i)
        application.model().runtimeController.onStatusChange(application.id(i),
                                                             {.state = running, .isBurnerSession = i == 2});
    application.desktop.buttons = {"Cancel", "Hibernate & Restart"};
    // The first round takes 'Cancel' and must not end the program, so its limit is short. The
    // second round asks again and goes through.
    for (const bool restarts : {false, true}) {
        Platform::spawn(application.app->quitting().begin(Asker::person, "/new/VexoVM"));
        EXPECT_EQ(eventually([&] { return application.app->quitting().isOver(); }, restarts ? 60 : 1), restarts);
    }
    // Names the two machines that lose something and leaves out 'web', which keeps its memory.
    EXPECT_EQ(application.desktop.alerts[1].information,
              "'old' can't be hibernated, and is shut down: what isn't saved in its programs is lost.\n"
              "The burner copy of 'trial' is thrown away.");
    EXPECT_EQ(application.status(), hibernates);
}

// A signal or the session's end: machines keep their memory unless the user has chosen otherwise.
TEST(Quitting, WaitsForNoAnswerWhenNobodyIsThere) {
    TestApplication application({"web"});
    application.report(running);
    // No button is queued: the logout has to get by without a question.
    application.quit(Asker::logout);
    EXPECT_EQ(application.status(), hibernates);
    EXPECT_TRUE(application.quits());
    EXPECT_TRUE(application.desktop.alerts.isEmpty());
}

TEST(Quitting, AtOnceOvertakesAnOpenQuestion) {
    // The logout comes while the person's question is open and settles the matter by hibernating.
    // The answer given afterwards must neither stop that, as 'Cancel' would, nor turn it into a
    // shutdown.
    for (const char* answer : {"Cancel", "Shut Down & Quit"}) {
        TestApplication application({"web"});
        application.report(running);
        int quitting = 0;
        application.app->quitting().onPointOfNoReturn = [&] { ++quitting; };
        application.desktop.whileAsking = [&] { application.quit(Asker::logout); };
        application.desktop.buttons = {answer};
        application.quit();
        EXPECT_TRUE(application.quits());
        EXPECT_EQ(quitting, 1) << "the late answer changes nothing";
        EXPECT_EQ(application.status(), hibernates);
    }
}

} // namespace

/*
 * Hands files, links and options to the application as a second start would, and checks both who
 * sits at the window and who waits at the terminal. openFromOtherStart() ends with a text for the
 * caller or with a failure, which Failure::of turns into a value to compare. Some tests await it
 * at once; others spawn it, report machine states by hand and watch when the answer comes. The
 * rest look at the first launch and at the studio window: when it is shown, minimized or hidden.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/Support/WebServers.h"
#include "Tests/VexoVM/Shell/TestApplication.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

TEST(Opening, FilesAndLinksGoWhereTheyBelong) {
    const struct {
        const char* address;
        bool showsStudio;
        const char *error = "", *answer = error; // in the window, and at the terminal
    } cases[] = {
        {"file:///tmp/Debian%2012.QCOW2", true, "/tmp/Debian 12.QCOW2: No such file or directory"},
        {"file:///dev/null", true, "VexoVM can't open /dev/null"},
        {"file:///tmp/plugin.json", true, "/tmp/plugin.json: No such file or directory"},
        {"file:///tmp/stack.YML", true, "/tmp/stack.YML: No such file or directory"},
        {"vexovm://open", true},
        {"vexovm://templates", true},
        {"vexovm://stop/nobody", false, "", "There is no machine 'nobody'."},
        {"vexovm://stack/nothing", false, "", "There is no stack 'nothing'."},
        {"vexovm://strat/web", true, "", "VexoVM doesn't understand vexovm://strat/web"},
        {"vexovm://plugin-install/web", false, "Unknown catalog plugin ID 'web'."},
        {"https://example.com/debian.iso", false, "", "VexoVM doesn't understand https://example.com/debian.iso"},
        {"--background", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.address);
        TestApplication application({"web"});
        // A success has an empty text, so rows with and without a failure share the same
        // comparison.
        const auto failure = await(Platform::Failure::of(application.app->openFromOtherStart({c.address})));
        EXPECT_EQ(failure.text(), c.answer);
        EXPECT_EQ(application.app->studio().isShown(), c.showsStudio);
        EXPECT_EQ(application.error(), c.error);
        EXPECT_TRUE(TestStudio::latest(application.model(), true).machine.isNull()) << "it would go with its start";
    }
}

TEST(Opening, AnImageKeepsItsNameAndSeveralFilesAreAllOpened) {
    TestApplication application;
    const QString image = application.folder.filePath("debian13"); // as other programs name their disks
    // The file has no extension: only these first bytes, the signature of QCOW images, tell that
    // it is a disk.
    Platform::Files::replace(image, "QFI\xfb");
    // Two addresses in one call: the image has to open the wizard and the link has to choose the
    // section, and neither may undo the other.
    await(application.app->openFromOtherStart({QUrl::fromLocalFile(image).toString(), "vexovm://host"}));
    EXPECT_TRUE(*application.model().isCreationSheetPresented);
    EXPECT_EQ(*application.model().pendingISOPathForCreation, image);
    EXPECT_EQ(*application.model().selectedSection, VMStudioSection::hostHardware);

    const QString stack = application.folder.filePath("lab.yaml");
    Platform::Files::replace(stack, "vms:\n  - name: new");
    await(application.app->openFromOtherStart({QUrl::fromLocalFile(stack).toString()}));
    // The list was empty before, so the one machine comes from the stack file, and it came without
    // a question.
    EXPECT_EQ(application.model().machines->size(), 1) << "its owner opened it";
    EXPECT_TRUE(application.desktop.alerts.isEmpty());
}

TEST(Opening, WhoSaysYesIsNotAsked) {
    TestApplication application({"web"});
    application.desktop.seen = false; // as on a server, where nobody could answer
    const QString file = application.folder.filePath("lab.yaml");
    Platform::Files::replace(file, "vms:\n  - name: new");
    // Each address is sent twice. Without --yes it has to be refused, in words that name the
    // option; with it the order has to be carried out, so that call isn't wrapped in Failure::of.
    for (const QString& address : {QString("vexovm://rename/web?to=db"), "vexovm://import?path=" + file}) {
        const auto refused = await(Platform::Failure::of(application.app->openFromOtherStart({address})));
        EXPECT_TRUE(refused.text().contains("--yes")) << qPrintable(refused.text());
        await(application.app->openFromOtherStart({"--yes", address}));
    }
    const QString disc = application.folder.filePath("disc.iso");
    Platform::Files::replace(disc, "an installer");
    // The same disc by two ways, as a file and as an import link. Here --yes doesn't help: it
    // answers a question, but the wizard still needs somebody to fill it in.
    for (const QString& address : {QUrl::fromLocalFile(disc).toString(), QString("vexovm://import?path=" + disc)}) {
        const auto unseen = await(Platform::Failure::of(application.app->openFromOtherStart({"--yes", address})));
        EXPECT_TRUE(unseen.text().contains("without a display")) << "it only opens the wizard";
    }
    ASSERT_EQ(application.model().machines->size(), 2);
    // The imported machine goes to the front of the list, so the renamed one, once 'web', is last.
    EXPECT_EQ(application.model().machines->first().name, "new");
    EXPECT_FALSE(application.model().machines->first().cameByLink);
    EXPECT_EQ(application.model().machines->last().name, "db");
    EXPECT_TRUE(application.desktop.alerts.isEmpty());
}

// A script goes on with what isn't there: data, a port that leads to another program, a name that ssh doesn't know.
TEST(Opening, AScriptHearsWhatItsMachineLacks) {
    const NetworkDisk disk;
    QTcpServer other;
    // Without a number, listen() takes a free port and holds it until the test ends. The machine's
    // port forward below asks for that same port and can't have it.
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost));
    const QString folder = QDir::homePath() + "/.ssh", port = QString::number(other.serverPort());
    // Removes .ssh from whatever QDir::homePath() answers, here and twice below. Run this with a
    // home directory made for tests.
    QDir(folder).removeRecursively();
    TestApplication application({"tiny"}, [&](auto& state) {
        VMMachineSpec& machine = state.machines[0];
        TinyGuest::arm64().install(machine);
        // From here on each setting asks for something that isn't there: a bridge, the port held
        // above, a shared folder and a disk export whose name the server doesn't know. Each has
        // its word in the list that the answer is searched for.
        machine.networkMode = VMNetworkMode::bridged;
        machine.bridgedInterfaceID = "br-nowhere";
        machine.portForwards = {{.id = QUuid::createUuid(), .hostPort = other.serverPort(), .guestPort = 22}};
        machine.sharedFolders = {{.id = QUuid::createUuid(), .hostPath = "/media/ada/USB/Photos"}};
        machine.nbdDisks = {{.id = QUuid::createUuid(), .name = "Data", .nbdURL = disk.url + "-misspelt"}};
    });
    const auto start = [&](QString& text) {
        return await(
            Platform::Failure::of(application.app->openFromOtherStart({"vexovm://start/tiny?headless=1"}), &text));
    };
    QString text;
    const auto failure = start(text);
    // What is missing is told in the text of a start that succeeds, not as a failure: the machine
    // runs without it.
    EXPECT_FALSE(failure) << qPrintable(failure.text());
    for (const QString& lack :
         {QString("bridge"), QString("Photos"), QString("-misspelt (Requested export not available"), port})
        EXPECT_TRUE(text.contains(lack)) << qPrintable(lack + " isn't in: " + text);
    EXPECT_TRUE(application.error().contains(port))
        << "nor does the window say it: " << qPrintable(application.error());

    QDir(folder).removeRecursively();
    // /proc/version takes no writes, so with the configuration linked to it no ssh name can be
    // added.
    ASSERT_TRUE(QDir().mkpath(folder) && QFile::link("/proc/version", folder + "/config"));
    // The test hasn't stopped the machine since the first start. That it runs isn't enough here:
    // without its ssh name the same link now ends in a failure.
    const auto unnamed = start(text);
    EXPECT_TRUE(unnamed.text().startsWith("`ssh NAME.vexovm`")) << qPrintable(unnamed.text());
    QDir(folder).removeRecursively();
    // The guest is a real one, so it is stopped before the disk server and the application go out
    // of scope.
    await(application.model().forceStop((*application.model().machines)[0].id));
}

TEST(Opening, AnOrderThatIsTakenForLaterIsNoFailure) {
    const Nginx server("limit_rate 50k;");
    // 400 << 10 is 409600 bytes. At 50k, or 51200 bytes, a second the download takes about 8
    // seconds, so both links below arrive while the setup is still under way.
    server.put("system.raw", QByteArray(400 << 10, 0));
    TestApplication application({"db"}, [&](auto& state) {
        VMMachineSpec& machine = state.machines[0];
        machine.pendingSetup = {.diskImage = state.settings.imagesCacheDirectory + "/system.raw",
                                .downloadURL = server.url("system.raw").toString()};
        state.stacks = {{.id = QUuid::createUuid(), .name = "Lab", .machineIDs = {machine.id}}};
    });
    VMStudioViewModel& studio = application.model();
    const QUuid id = (*studio.machines)[0].id;
    // Only requested, not awaited: the links have to meet a setup that isn't finished.
    studio.request(studio.finishSetup(id));
    for (const char* link : {"vexovm://stack/Lab", "vexovm://start/db?headless=1"}) {
        QString text;
        const auto failure = await(Platform::Failure::of(application.app->openFromOtherStart({link}), &text));
        // The order is accepted for later and answered at once, so a script gets no failure
        // although nothing has booted yet.
        EXPECT_FALSE(failure) << qPrintable(failure.text());
        EXPECT_TRUE(text.contains("'db' boots as soon as it is set up.")) << qPrintable(text);
    }
    // Takes back the boot that the links were promised, so that the machine doesn't start when its
    // setup ends.
    studio.giveUpPromisedBoot(id);
}

// Stores the answer once the task is through, so has_value() tells whether the caller would still
// be waiting. The link is taken by value because the coroutine may run on after the caller's
// temporary string is gone; the application and the answer are references and have to outlive the
// task.
static QCoro::Task<> open(VexoVMAppDelegate& app, QString link, std::optional<Platform::Failure>& answer) {
    answer = co_await Platform::Failure::of(app.openFromOtherStart({link}));
}

// So that a script can say `stop && start`.
TEST(Opening, AStopIsAnsweredOnceTheMachineIsOffOrStaysUp) {
    for (const VMRunState end : {VMRunState::stopped, VMRunState::running}) {
        TestApplication application({"web"});
        // It has to run before the link arrives: a stop for a machine that is off is answered
        // straight away.
        application.report(VMRunState::running);
        std::optional<Platform::Failure> answer;
        Platform::spawn(open(*application.app, "vexovm://stop/web", answer));
        application.report(VMRunState::stopping);
        // Expected to be false, so it waits for its whole limit, which is kept short. Stopping
        // isn't an end yet, and the caller must not go on.
        EXPECT_FALSE(eventually([&] { return answer.has_value(); }, 1));
        application.report(end);
        ASSERT_TRUE(eventually([&] { return answer.has_value(); }));
        // Stopped gives no failure, so `stop && start` goes on to the start; a machine that is
        // running again gives one, and the start is skipped.
        EXPECT_EQ(bool(*answer), end == VMRunState::running);
    }
}

TEST(Opening, LinksForOneMachineFollowEachOther) {
    TestApplication application({"web"});
    int starts = 0;
    const auto counted =
        application.model().events.machineWillStart.subscribe([&](const VMMachineSpec&, Asker) { ++starts; });
    application.report(VMRunState::running);
    // Kept rather than awaited, because the test itself has to report the states that the stop
    // waits for.
    auto restart = Platform::Failure::of(
        application.app->openFromOtherStart({"--yes", "vexovm://stop/web", "vexovm://start/web?headless=1"}));
    application.report(VMRunState::stopping);
    // The second link must not start anything while the first one's stop is still going on.
    EXPECT_FALSE(eventually([&] { return starts > 0; }, 1));
    application.report(VMRunState::stopped);
    EXPECT_TRUE(eventually([&] { return starts > 0; })) << qPrintable(application.error());
    // Ends the start that was just let through. The task is then awaited, as it uses the
    // application and must not outlive it.
    await(application.model().forceStop(application.model().machines->first().id));
    await(std::move(restart));
}

TEST(Opening, AScriptDoesNotFailBecauseSomebodyWasQuicker) {
    TestApplication application({"web"});
    const auto answer = [&](const QString& link) { return await(application.app->openFromOtherStart({link})); };
    EXPECT_EQ(answer("vexovm://stop/web"), "'web' isn't running.");
    application.report(VMRunState::running);
    // Takes the ssh configuration out of the matter, since a name that can't be added there turns
    // a start into a failure, as AScriptHearsWhatItsMachineLacks shows.
    application.model().updateSettings([](VexoVMSettings& settings) { settings.autoSyncSSHConfig = false; });
    EXPECT_EQ(answer("vexovm://start/web?headless=1"), "'web' is already running.");
}

TEST(Opening, AStartFailsIfTheMachineEndsOrHaltsBeforeAnybodyCouldReachIt) {
    const std::pair<QString, VMRunState> cases[] = {{"vexovm://start/web?headless=1", VMRunState::error},
                                                    {"vexovm://start/web?headless=1", VMRunState::paused},
                                                    {"vexovm://stack/lab", VMRunState::error}};
    for (const auto& [link, end] : cases) {
        SCOPED_TRACE(qPrintable(link));
        TestApplication application({"web"}, [](auto& state) {
            state.stacks = {{.id = QUuid::createUuid(), .name = "lab", .machineIDs = {state.machines[0].id}}};
        });
        application.report(VMRunState::running);
        std::optional<Platform::Failure> answer;
        Platform::spawn(open(*application.app, link, answer));
        // That the machine runs is no answer yet: the caller goes on waiting for one that can be
        // reached.
        EXPECT_FALSE(eventually([&] { return answer.has_value(); }, 1));
        // The state and its reason arrive in one status, and the answer joins them: first that
        // 'web' isn't running, then the last error message. Paused is treated like error here,
        // because a halted machine can't be reached either.
        application.model().runtimeController.onStatusChange(application.id(),
                                                             {.state = end, .lastErrorMessage = "No room is left."});
        ASSERT_TRUE(eventually([&] { return answer.has_value(); }));
        EXPECT_EQ(answer->text(), "'web' isn't running. No room is left.");
    }
}

TEST(Opening, AStartShowsTheStudioUnlessItIsInTheBackground) {
    // The option for the background counts behind an unknown one too. A file or a link that leads
    // nowhere still shows the studio.
    const struct {
        QStringList arguments;
        bool showsStudio;
    } cases[] = {
        {{}, true},
        {{"--headless"}, false},
        {{"--other", "--background"}, false},
        {{"file:///tmp/notes.txt"}, true},
        {{"vexovm://start/nobody"}, true}, // this desktop has no tray: nothing else would lead to the application
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(qPrintable(c.arguments.join(u' ')));
        TestApplication application;
        application.app->launch(c.arguments);
        EXPECT_EQ(application.app->studio().isShown(), c.showsStudio);
    }
}

TEST(StudioWindowController, TheLastWayInIsNeverHidden) {
    TestApplication application;
    const VexoAppMenuController menus({.onQuit = [] {}}, application.desktop);
    VMStudioWindowController studio(application.model(), menus);
    for (const bool otherWayIn : {false, true}) {
        // The same controller is used for both rounds, so it has to ask this function again when
        // the window is closed.
        studio.hasOtherWayIn = [otherWayIn] { return otherWayIn; };
        studio.show();
        ASSERT_EQ(UI::openWindows().size(), 1);
        QWidget* window = UI::openWindows().first();
        window->close();
        EXPECT_FALSE(studio.isShown());
        // Without another way in, the closed window is minimized but still visible to the desktop,
        // which can bring it back. With one it isn't left like that. isShown() is false in both
        // cases.
        EXPECT_EQ(window->isMinimized() && window->isVisible(), !otherWayIn);
        studio.show();
        EXPECT_TRUE(studio.isShown());
        EXPECT_EQ(UI::openWindows(), QList{window}) << "the same window again";
    }
    // toggle() hides only a window that is in front. Shown but inactive, it stays shown; shown and
    // active, it goes.
    application.desktop.active = false;
    studio.toggle();
    EXPECT_TRUE(studio.isShown()) << "in sight but behind other programs: it comes to the front";
    application.desktop.active = true;
    studio.toggle();
    EXPECT_FALSE(studio.isShown());
}

TEST(StudioWindowController, HidingLeavesNoSheetBehind) {
    TestApplication application;
    const VexoAppMenuController menus({.onQuit = [] {}}, application.desktop);
    VMStudioWindowController studio(application.model(), menus);
    studio.hasOtherWayIn = [] { return true; };
    studio.show();
    application.model().presentCreationWizard();
    // The sheet has to be up before toggle(), or the test would hide a plain window.
    ASSERT_TRUE(eventually([] { return QGuiApplication::modalWindow() != nullptr; }));
    studio.toggle();
    // There is another way in, and still the window is only minimized, because a sheet is open on
    // it.
    EXPECT_TRUE(UI::openWindows().first()->isMinimized()) << "desktops take the sheet along";
}

} // namespace

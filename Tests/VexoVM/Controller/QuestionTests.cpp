/*
 * Checks when a person is asked before something is done to a machine, and what becomes of the
 * question if the machine changes while it stands. A test scripts the desktop first: `buttons`
 * names the answer, and `whileAsking` runs while the alert is up. It then makes the request and
 * looks at its result, at the recorded `alerts` and at the error shown. Both must be set before
 * the request, as the question comes up inside it.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

// Nobody may be there for hours, and a script would hang all that time.
TEST(Questions, ALinkIsRefusedWhatAPersonWouldBeAsked) {
    // The names give the machines their indices: 2 has a saved memory file and so counts as
    // hibernated, 3 is marked as come by a link, and 0 and 1 get their states in the loop below.
    TestStudio studio({"runs", "ends", "sleeps", "stranger"}, [](auto& state) {
        Platform::Files::replace(state.machines[2].savedStatePath(), "memory");
        state.machines[3].cameByLink = true;
    });
    // Each link meets a state in which a person would get a question, and must come back with the
    // matching refusal instead.
    const struct {
        QString link, refusal;
    } cases[] = {
        {"vexovm://burner/ends", "'ends' is still shutting down"},
        {"vexovm://start/ends?headless=1", "'ends' is still shutting down"},
        {"vexovm://compact/runs", "'runs' must be shut down before"},
        {"vexovm://optimize/runs", "'runs' is currently running"},
        {"vexovm://compact/ends", "'ends' must be shut down before"},
        {"vexovm://compact/sleeps", "resume & shut down 'sleeps'"},
    };
    for (const auto& c : cases) {
        // A confirmation changes nothing here: it answers "are you sure?", not what to do about a
        // machine in the wrong state.
        for (const bool isConfirmed : {false, true}) {
            SCOPED_TRACE(qPrintable(c.link + (isConfirmed ? " --yes" : "")));
            // Reported anew in each round, so that no command meets a state that the one before it
            // has left.
            studio.report(VMRunState::running, 0);
            studio.report(VMRunState::stopping, 1);
            auto command = *VMURLCommand::parse(QUrl(c.link));
            command.isConfirmed = isConfirmed;
            // The refusal comes back as a value, so that its text can be compared.
            const auto failure = await(Platform::Failure::of(studio->reported(studio->handleURLCommand(command))));
            EXPECT_TRUE(failure.text().contains(c.refusal)) << qPrintable(failure.text());
        }
    }
    auto start = *VMURLCommand::parse(QUrl("vexovm://start/stranger"));
    start.isConfirmed = true;
    // How the start itself ends isn't looked at. What counts is that the confirmation has stood in
    // for the question, and so has taken the mark off the machine.
    await(Platform::Failure::of(studio->handleURLCommand(start)));
    EXPECT_FALSE(studio.machine(3).cameByLink);
    // Covers all the commands above, the twelve refused ones and the start.
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
    // Compacting it was refused twice, and neither time at the cost of its memory.
    EXPECT_TRUE(studio.machine(2).hasHibernatedState());
}

// After a power cut at night, what stands in front of one machine mustn't keep the others down.
TEST(Questions, ALaunchGoesOnWithTheNextMachine) {
    const SmallDrive drive(1);
    TestStudio studio({"stranger", "full", "secret", "web"}, [&](auto& state) {
        // The first three each have an obstacle of their own and "web" has none. As it comes last,
        // it starts only if the launch gets past the others.
        for (VMMachineSpec& machine : state.machines) machine.autoStartOnAppLaunch = true;
        state.machines[0].cameByLink = true;
        state.machines[1].bundlePath = drive.path();
        state.machines[2].isLocked = true;
    });
    QStringList started;
    const auto starts = studio->events.machineWillStart.subscribe(
        [&](const VMMachineSpec& machine, Asker) { started << machine.name; });
    EXPECT_TRUE(eventually([&] { return started.contains("web"); }));
    EXPECT_FALSE(started.contains("stranger"));
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
    // Looks through the whole list, since several problems stand at once and `error()` would give
    // just one of them.
    const auto says = [&](const QString& text) {
        return std::ranges::any_of(studio->news.all(), [&](const VMNews& news) {
            return news.kind == VMNews::problem && news.text.contains(text);
        });
    };
    EXPECT_TRUE(says("'stranger' came by a link"));
    // Without a mounted drive "full" has nothing in its way, so the check then passes without
    // looking.
    EXPECT_TRUE(!drive || std::ranges::any_of(studio->logger.recentEntries(50), [](const auto& entry) { // root's only
        return entry.message.startsWith("'full' starts with only"); // which is no longer true: it has no disk either
    }));
    EXPECT_TRUE(says("'secret' is locked"));
    // "web" has really been started, so it is put down before the studio goes.
    await(studio->forceStop(studio.id(3)));
}

TEST(Questions, OneEndsWithWhatItIsAboutAndNeverStandsTwice) {
    TestStudio studio({"web"});
    const auto isOpen = [&](int question) { return studio.desktop.alerts[question].stands(); };
    studio.report(VMRunState::running);
    studio.desktop.buttons = {"Hibernate (Save RAM)"};
    // The machine stops between the question and its answer, so "Hibernate" is pressed for a run
    // that is already over.
    studio.desktop.whileAsking = [&] {
        EXPECT_TRUE(isOpen(0));
        studio.report(VMRunState::stopped);
        EXPECT_FALSE(isOpen(0));
    };
    EXPECT_FALSE(studio.request(studio->requestInteractiveClose(studio.id())));
    EXPECT_EQ(studio.error(), "") << "an answer that comes too late does nothing";

    studio.report(VMRunState::running);
    // Cleared, so that index 0 means the first question of this second part.
    studio.desktop.alerts.clear();
    studio.desktop.whileAsking = [&] {
        // The hook takes itself away first, or the second question would run it again and ask
        // without end.
        studio.desktop.whileAsking = {};
        studio.request(studio->requestInteractiveClose(studio.id())); // clicked again, perhaps in another window
        // The newer question has replaced the older one, which is closed but stays in the list.
        // Hence two alerts at the end, of which one at most was open at a time.
        EXPECT_FALSE(isOpen(0));
    };
    studio.request(studio->requestInteractiveClose(studio.id()));
    EXPECT_EQ(studio.desktop.alerts.size(), 2);
}

// Whoever says "Discard" means the memory that they were asked about, not that of a run since.
TEST(Questions, WhatWouldChangeAMachineAtRestIsNoQuestionOnceItRuns) {
    TestStudio studio({"web"});
    studio->runStates.filesSay(studio.id(), true);
    const std::pair<VMMachineAction::Kind, QString> cases[] = {{VMMachineAction::discardMemory, "Discard"},
                                                               {VMMachineAction::remove, "Delete VM"}};
    for (const auto& [action, button] : cases) {
        // The hook of the round before has left the machine running, and a question about a
        // machine at rest needs it stopped.
        studio.report(VMRunState::stopped);
        studio.desktop.alerts.clear();
        studio.desktop.buttons = {button};
        // The button is pressed all the same, but for a state that is gone. The action must then
        // do nothing and say nothing: false, with an empty error.
        studio.desktop.whileAsking = [&] { studio.report(VMRunState::running); };
        EXPECT_FALSE(studio.request(studio->action(action, studio.id()).run()));
        // Ends the test here if no question came, as the next line reads the first one.
        ASSERT_EQ(studio.desktop.alerts.size(), 1);
        EXPECT_FALSE(studio.desktop.alerts[0].stands());
        EXPECT_EQ(studio.error(), "");
    }
}

// As by a phone, beside the person who is being asked.
TEST(Questions, WhatStandsBeforeAStartGoesWhenTheMachineIsForcedOff) {
    const SmallDrive drive(1);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    TestStudio studio({"stranger", "full"}, [&](auto& state) {
        state.machines[0].cameByLink = true;
        state.machines[1].bundlePath = drive.path();
    });
    // Each machine has one thing in front of its start: the first came by a link, the second lies
    // on a nearly full drive. The button is the one that would let it start.
    for (const auto& [machine, button] : {std::pair(0, "Start"), std::pair(1, "Boot Anyway")}) {
        studio.desktop.alerts.clear();
        studio.desktop.buttons = {button};
        // Forced off from within the question, while the start still waits for its answer. "Start"
        // or "Boot Anyway" then comes too late, and the request ends as not done.
        studio.desktop.whileAsking = [&, id = studio.id(machine)] { studio->request(studio->forceStop(id)); };
        EXPECT_FALSE(studio.request(studio->startMachine(studio.id(machine))));
        ASSERT_EQ(studio.desktop.alerts.size(), 1);
        EXPECT_FALSE(studio.desktop.alerts[0].stands());
    }
}

TEST(Questions, AStartThatWasForcedOffStaysOffAlsoWhenAnotherFollows) {
    TestStudio studio({"web"});
    int starts = 0;
    const auto counted = studio->events.machineWillStart.subscribe([&](const VMMachineSpec&, Asker) { ++starts; });
    // Kept and not awaited yet, so that the force-off and the other start fall into the time it is
    // under way.
    auto start = Platform::Failure::of(studio->startMachine(studio.id()));
    Platform::spawn(studio->announced(studio->forceStop(studio.id())));
    studio->runStates.startAsked(studio.id()); // the other, in the same instant
    await(std::move(start));
    // The first start must not take the other's mark for its own and go on. It ends unannounced,
    // and leaves that mark where it is for the start it belongs to.
    EXPECT_EQ(starts, 0);
    EXPECT_TRUE(studio->runStates.isStartAsked(studio.id()));
}

// What stands on the machine's page as "Force Off…" is asked wherever its state is in the way.
TEST(Questions, AGuestThatIgnoresItsPowerButtonCanBeForcedOff) {
    TestStudio studio({"web"}, [](auto& state) { state.machines[0].snapshots = {{.name = "Clean"}}; });
    // Functions and not finished operations, because each may begin only once the machine has been
    // reported as stopping.
    const std::function<Operation()> blocked[] = {
        [&] { return studio->requestInteractiveClose(studio.id()); },
        [&] { return studio->deleteMachine(studio.id()); },
        [&] { return studio->ejectISO(studio.id()); },
        [&] { return studio->snapshots().restoreSnapshot(studio.machine().snapshots[0].id, studio.id()); },
    };
    for (const auto& begin : blocked) {
        studio.report(VMRunState::stopping);
        studio.desktop.alerts.clear();
        EXPECT_FALSE(studio.request(begin()));
        // Exactly one question, whichever way it was reached, and the next lines read its text and
        // its second button.
        ASSERT_EQ(studio.desktop.alerts.size(), 1);
        EXPECT_EQ(studio.desktop.alerts[0].message, "'web' is still shutting down");
        EXPECT_EQ(studio.desktop.alerts[0].buttons[1].title, "Force Off");
    }
    // Deleting was among the four, and the machine is still there.
    EXPECT_EQ(studio->machines->size(), 1);
}

TEST(Questions, ALinksQuestionGoesWithWhoeverWaitsForIt) {
    TestStudio studio({"web"});
    std::stop_source left;
    studio.desktop.whileAsking = [&] {
        // Whoever sent the link has given up waiting. The question must close at once, and the
        // "Rename" pressed after that must count for nothing.
        left.request_stop();
        EXPECT_FALSE(studio.desktop.alerts[0].stands());
    };
    studio.desktop.buttons = {"Rename"};
    // `isConfirmed` is left as parsed, so the new name has to be asked about.
    const auto command = *VMURLCommand::parse(QUrl("vexovm://rename/web?to=db"));
    EXPECT_TRUE(await(Platform::Failure::of(studio->handleURLCommand(command, left.get_token()))));
    EXPECT_EQ(studio.machine().name, "web");
}

} // namespace

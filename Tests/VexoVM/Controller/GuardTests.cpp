/*
 * Puts the view model's guards between a request and a machine and checks who gets a question,
 * what is said and whether the request may go on. A TestStudio holds the machine "web"; a test
 * gives it a run state, a saved memory, a lock or a nearly full drive, calls a guard and reads the
 * alerts, the status and the error. Answers are laid out beforehand in desktop.buttons, and where
 * none is laid out the question counts as not agreed to. Alerts and errors stay from one call to
 * the next, so loops clear them first.
 */
#include "Platform/Security/UserPassword.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

// Leaves blockHibernated at its default, under which a saved memory does block the change.
const VMStudioViewModel::MutationGuard growing{.title = "Stop 'web' to grow its disk", .detail = "It must be off."};

TEST(Guards, AMachineAtRestMayBeChangedAndAnActiveOneNot) {
    TestStudio studio({"web"});
    // The number is how many buttons the alert must have, and 0 means no alert at all. Starting
    // gives a refusal with 1 button, running and paused one with 2.
    for (const auto& [state, buttons] : {std::pair{VMRunState::stopped, 0},
                                         {VMRunState::error, 0},
                                         {VMRunState::starting, 1},
                                         {VMRunState::running, 2},
                                         {VMRunState::paused, 2}}) {
        studio.report(state);
        studio.desktop.alerts.clear();
        EXPECT_EQ(studio.passes(studio->guardMutationAllowed(studio.id(), growing)), buttons == 0) << int(state);
        // It has to be an ASSERT, since the lines below read alerts[0].
        ASSERT_EQ(studio.desktop.alerts.size(), buttons ? 1 : 0) << int(state);
        if (buttons == 0) continue;
        EXPECT_EQ(studio.desktop.alerts[0].buttons.size(), buttons) << int(state);
        EXPECT_EQ(studio.desktop.alerts[0].message, "Stop 'web' to grow its disk");
        EXPECT_EQ(studio.error(), "") << "told once";
    }
}

TEST(Guards, ASavedMemoryStateIsNotThrownAwayUnasked) {
    TestStudio studio({"web"});
    // A report changes only the run state. The guard also needs a file at this path, or there
    // would be no memory to lose.
    QFile saved(studio.machine().savedStatePath());
    ASSERT_TRUE(saved.open(QFile::WriteOnly) && saved.write("memory"));
    saved.close();
    studio.report(VMRunState::hibernated);
    // With the same state and the same file, this flag alone decides between passing in silence
    // and asking.
    auto harmless = growing;
    harmless.blockHibernated = false;
    EXPECT_TRUE(studio.passes(studio->guardMutationAllowed(studio.id(), harmless)));
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
    EXPECT_FALSE(studio.passes(studio->guardMutationAllowed(studio.id(), growing)));
    EXPECT_TRUE(studio.status().startsWith("Action cancelled")) << qPrintable(studio.status());

    studio.report(VMRunState::error); // its start has failed, and the memory is still there
    // In the first test the error state let the change through. The saved file makes the same
    // state lock the hardware.
    EXPECT_TRUE(facts(studio->status(studio.id()).state).locksHardwareMutations);
    EXPECT_FALSE(studio.passes(studio->guardMutationAllowed(studio.id(), growing)));
    EXPECT_TRUE(saved.exists());

    // The machine was started while the question stood.
    studio.desktop.buttons = {"Discard Saved RAM & Continue"};
    studio.desktop.whileAsking = [&] { studio.report(VMRunState::running); };
    // The person did agree to discard, but the machine is running by the time the answer arrives.
    // The guard has to look at the state again after the question, not rely on what it saw before.
    EXPECT_FALSE(studio.passes(studio->guardMutationAllowed(studio.id(), growing)));
}

TEST(Guards, AFullDiskStopsAStart) {
    const SmallDrive drive(1), withoutSize(0);
    if (!drive || !withoutSize) GTEST_SKIP() << "only root can mount them";
    // The bundle lies on the small drive, so it is that drive's free room that counts.
    TestStudio full({"web"}, [&](auto& state) { state.machines[0].bundlePath = drive.path(); });
    EXPECT_FALSE(full.request(full->startMachine(full.id())));
    ASSERT_EQ(full.desktop.alerts.size(), 1);
    EXPECT_EQ(full.desktop.alerts[0].style, Platform::Alert::Style::critical);
    EXPECT_TRUE(full.status().startsWith("Boot paused")) << qPrintable(full.status());
    full.desktop.buttons = {"Boot Anyway"};
    EXPECT_FALSE(full.request(full->startMachine(full.id())));
    EXPECT_NE(full.error(), "") << "it went on, to a folder that takes no files";

    // It is the machine that fills the drive: its disk is among those that are compacted, had it one here.
    full.desktop.buttons = {"Reclaim Stopped VM SSD Space"};
    // This choice doesn't go on to the start, hence false. The compaction runs on by itself and
    // its error comes later, so the next line waits for it.
    EXPECT_FALSE(full.request(full->startMachine(full.id())));
    EXPECT_TRUE(eventually([&] { return full.error().startsWith("web: "); })) << qPrintable(full.status());

    // Nobody else is asked, and nobody else could overrule a refusal.
    full.desktop.alerts.clear();
    for (const Asker by : {Asker::link, Asker::phone, Asker::confirmedLink, Asker::launch}) {
        // Without this the warning of the round before would satisfy the check below.
        full.forgetNews();
        EXPECT_TRUE(full.passes(full->confirmHostStorageBeforeBoot(full.id(), by))) << int(by);
        EXPECT_TRUE(full.error().startsWith("'web' starts with only")) << qPrintable(full.error());
    }
    // With nobody at the desktop even a person's start gets the warning in place of the question.
    full.desktop.seen = false;
    for (const Asker by : {Asker::person, Asker::phone}) {
        full.forgetNews();
        EXPECT_TRUE(full.passes(full->confirmHostStorageBeforeBoot(full.id(), by)));
        EXPECT_TRUE(full.error().startsWith("'web' starts with only")) << qPrintable(full.error());
    }
    EXPECT_TRUE(full.desktop.alerts.isEmpty());
    EXPECT_TRUE(full->logger.recentEntries(1)[0].message.startsWith("'web' starts with only"));

    // The room can't be told for a folder that doesn't exist or a drive without a size, and then
    // the start passes. The storage root is set to the full drive so that measuring the wrong
    // folder would raise an alert.
    for (const QString& place : {QString("/nowhere/web"), withoutSize.path()}) {
        TestStudio unknown({"web"}, [&](auto& state) {
            state.machines[0].bundlePath = place;
            state.settings.vmStorageRootPath = drive.path(); // not where this machine lies
        });
        EXPECT_TRUE(unknown.passes(unknown->confirmHostStorageBeforeBoot(unknown.id(), Asker::person)));
        EXPECT_TRUE(unknown.desktop.alerts.isEmpty()) << qPrintable(place);
    }
}

TEST(Guards, ALockedMachineAsksForItsOwner) {
    TestStudio studio({"web"});
    const auto mayBoot = [&] {
        return studio.passes(studio->authorizeLockedVMIfNeeded(studio.id(), "Boot locked VM 'web'"));
    };
    EXPECT_TRUE(mayBoot());
    // Locking asks for nothing; it is booting and unlocking that need the owner.
    studio.request(studio->toggleVMLock(studio.id()));
    EXPECT_TRUE(studio.machine().isLocked);
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());

    // Nobody can be asked for a password that doesn't exist. Here the user dismisses the question.
    const bool asks = await([]() -> QCoro::Task<bool> { co_return co_await Platform::Security::userHasPassword(); }());
    EXPECT_EQ(studio.status().contains("password protection"), asks) << qPrintable(studio.status());
    // Both outcomes are covered, depending on the account that runs the test: with a password
    // there is one question and no boot, without one there is no question and the boot goes on.
    EXPECT_EQ(mayBoot(), !asks);
    EXPECT_EQ(studio.desktop.alerts.size(), asks);
    if (asks) {
        EXPECT_EQ(studio.desktop.alerts[0].message, "Boot locked VM 'web'");
        EXPECT_TRUE(studio.desktop.alerts[0].field->masked);
        EXPECT_TRUE(studio.status().startsWith("'web' is locked")) << qPrintable(studio.status());
    }
    studio.request(studio->toggleVMLock(studio.id()));
    EXPECT_EQ(studio.machine().isLocked, asks);
    // Without a password the toggle has just unlocked the machine, and the rest needs a locked
    // one.
    if (!asks) return;

    // Whoever clicked a link can type it; a phone and a launch can't.
    const auto questions = studio.desktop.alerts.size();
    for (const Asker by : {Asker::link, Asker::phone, Asker::launch})
        EXPECT_FALSE(studio.passes(studio->authorizeLockedVMIfNeeded(studio.id(), "Boot", by)));
    // Three askers are refused but only the link adds a question, so the count grows by 1 and not
    // by 3.
    EXPECT_EQ(studio.desktop.alerts.size(), questions + 1);
}

} // namespace

/*
 * Checks how stacks of machines are created, imported from blueprints, booted with a pause between
 * members, hibernated and stopped, and what is told when part of that fails. Most tests only
 * report run states for machines without an engine, which is enough to see whom a stack counts,
 * passes over or refuses; the last one boots three guests. An Operation kept in a variable is one
 * whose pause is used to change something before its result is awaited. Errors name how many
 * members are done and what hinders the others.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVM/Stacks/VMStacksAndBlueprintsView.h"

namespace {

// Each call overwrites the same lab.yaml, so an import has to be finished before the next text is
// written.
QString blueprintFile(TestStudio& studio, const QByteArray& text) {
    Platform::Files::replace(studio.folder.filePath("lab.yaml"), text);
    return studio.folder.filePath("lab.yaml");
}

TEST(Stacks, AreBuiltInTheOrderOfTheClicksAndCountOnlyWhatWorked) {
    TestStudio studio({"web", "db", "gone"});
    Screen screen(VMStacksAndBlueprintsView(*studio.studio), {900, 900});
    screen.click("Create Stack");
    EXPECT_EQ(studio.error(), "Pick a stack name and at least one VM.");
    screen.type("Name", " Lab ");
    // The clicks go db, gone, web, hence the indexes 1, 2, 0 below: members keep the order of
    // picking, not that of the machine list.
    for (const char* name : {"db", "gone", "web"}) screen.click(name);
    screen.click("Create Stack");
    ASSERT_TRUE(screen.waitFor([&] { return studio.status() == "Created Multi-VM Stack 'Lab' (3 VMs)."; }));
    EXPECT_EQ(studio->stacks->first().machineIDs, (QList{studio.id(1), studio.id(2), studio.id(0)}));

    // A deleted machine leaves the stack as well, so the count below is of two members and not of
    // three. 'db' is starting and can't be captured, which leaves 'web' as the one that is done.
    studio.request(studio->deleteMachine(studio.id(2)));
    studio.report(VMRunState::starting, 1);
    studio.desktop.buttons = {"Take Snapshots"};
    screen.click("Snapshot…");
    ASSERT_TRUE(screen.waitFor([&] { return !studio.error().isEmpty(); }));
    EXPECT_TRUE(studio.error().startsWith("Stack 'Lab': done for 1 of 2 VMs. db: Stop or Hibernate"))
        << qPrintable(studio.error());
    EXPECT_EQ(studio.machine(0).snapshots.value(0).name, "Stack Lab");

    // No "Delete Stack" answer is scripted yet, so this click must leave the stack as it is.
    screen.click("Delete Stack");
    EXPECT_EQ(studio->stacks->size(), 1);
    studio.desktop.buttons = {"Delete Stack"};
    screen.click("Delete Stack");
    EXPECT_TRUE(studio->stacks->isEmpty());
    EXPECT_EQ(studio->machines->size(), 2);
}

TEST(Stacks, AnImportThatFailsHalfWayHasSavedWhatItShows) {
    TestStudio studio;
    // Runs as soon as 'a' has been added and moves the storage to /proc, where no folder can be
    // created. So 'b' fails when the import is half done.
    const auto first = studio->events.machineAdded.subscribe([&](const VMMachineSpec&) {
        studio->updateSettings([](auto& settings) { settings.vmStorageRootPath = "/proc"; });
    });
    EXPECT_FALSE(studio.request(
        studio->stackManager().importBlueprintYAML(blueprintFile(studio, "vms: [{name: a}, {name: b}]"))));
    EXPECT_EQ(studio->machines->size(), 1);
    // A second store reads the same folder from disk, which compares what was saved with what the
    // studio holds in memory.
    EXPECT_EQ(VMStore(studio.folder.filePath("App")).load().machines, *studio->machines);
    EXPECT_TRUE(studio->stacks->isEmpty());
}

TEST(Stacks, AnImportedOneTakesNoOthersName) {
    TestStudio studio({"web", "db"});
    VMStudioStacks& stacks = studio->stackManager();
    const QUuid own = studio.request(stacks.createStack("Lab", {}, {studio.id(0), studio.id(1)}, 0))->created;
    // Names are compared without regard to case: "lab" collides with "Lab" and becomes "lab 2",
    // and the second import finds that taken too and becomes "lab 3". The newest stack stands
    // first.
    for (const char* next : {"lab 2", "lab 3"}) {
        ASSERT_TRUE(studio.request(
            stacks.importBlueprintYAML(blueprintFile(studio, "stack: lab\nvms: [{name: web}, {name: db}]"))));
        EXPECT_EQ(studio->stacks->first().name, next);
        EXPECT_EQ(stacks.findStack("lab")->id, own) << "a link would boot empty machines";
    }
}

TEST(Stacks, ShuttingDownDuringThePauseLeavesTheRestDown) {
    TestStudio studio({"db", "web"});
    VMStudioStacks& stacks = studio->stackManager();
    studio.request(stacks.createStack("Lab", {}, {studio.id(0), studio.id(1)}, 1));
    // 'db' runs already, so the boot has nothing to start there and goes into the pause of one
    // second before 'web'.
    studio.report(VMRunState::running, 0);
    // No machine may start in either round, so any start at all fails the test.
    const auto starts = studio->events.machineWillStart.subscribe([](const VMMachineSpec&, Asker) { ADD_FAILURE(); });
    const QUuid stack = studio->stacks->first().id;
    for (const bool isForAll : {false, true}) {
        Operation booting = stacks.startStack(stack, {});
        // With 'db' hibernated no member runs any more, yet hibernating everything must still end
        // the boot that is waiting to start 'web'.
        if (isForAll) studio.report(VMRunState::hibernated, 0);
        EXPECT_TRUE(studio.request(isForAll ? studio->hibernateAllRunningMachines() : stacks.stopStack(stack)));
        // The boot did not complete, so it yields nothing. But it was called off on purpose, and
        // that is not told as an error.
        EXPECT_FALSE(studio.request(std::move(booting)));
        EXPECT_EQ(studio.error(), "");
    }
}

// As a crash ends it, or the computer's sleep pauses it.
TEST(Stacks, AreNotCompleteWhereAMemberHasGoneDuringThePause) {
    for (const VMRunState gone : {VMRunState::error, VMRunState::paused}) {
        TestStudio studio({"db", "web"});
        VMStudioStacks& stacks = studio->stackManager();
        const QUuid stack = studio.request(stacks.createStack("Lab", {}, {studio.id(0), studio.id(1)}, 1))->created;
        for (int i : {0, 1}) studio.report(VMRunState::running, i);
        Operation booting = stacks.startStack(stack, {});
        // 'db' was running when its turn came and drops out only now, during the pause. It must be
        // looked at again at the end, or the stack would be called complete.
        studio.report(gone, 0);
        EXPECT_FALSE(studio.request(std::move(booting)));
        EXPECT_TRUE(studio.error().contains("done for 1 of 2 VMs. db: ")) << qPrintable(studio.error());
    }
}

TEST(Stacks, ThrowAwayCopiesAreNotCountedWhereTheMachineItselfRuns) {
    TestStudio studio({"db"});
    VMStudioStacks& stacks = studio->stackManager();
    const QUuid stack = studio.request(stacks.createStack("Lab", {}, {studio.id()}, 0))->created;
    studio.report(VMRunState::running);
    // A member that runs already counts as booted. Asked for burner copies, the same member
    // doesn't count, since its regular session writes to the machine itself.
    EXPECT_TRUE(studio.request(stacks.startStack(stack, {})));
    EXPECT_FALSE(studio.request(stacks.startStack(stack, {.burner = true})));
    EXPECT_EQ(studio.error(), "Stack 'Lab': done for 0 of 1 VMs. db: 'db' itself is running, not a burner copy.");
}

// What somebody has frozen stays so. But who boots a stack counts on all of it.
TEST(Stacks, AreNotCompleteWhileAMemberStandsStill) {
    TestStudio studio({"db", "web"});
    VMStudioStacks& stacks = studio->stackManager();
    const QUuid stack = studio.request(stacks.createStack("Lab", {}, {studio.id(0), studio.id(1)}, 0))->created;
    // The paused member is neither resumed nor counted, so only 'web' makes up the "1 of 2".
    studio.report(VMRunState::paused, 0);
    studio.report(VMRunState::running, 1);
    EXPECT_FALSE(studio.request(stacks.startStack(stack, {})));
    EXPECT_TRUE(studio.error().contains("done for 1 of 2 VMs. db: Paused")) << qPrintable(studio.error());
}

TEST(Stacks, AMemberThatIsStillStartingIsNotPassedOverInSilence) {
    TestStudio studio({"db", "web"});
    VMStudioStacks& stacks = studio->stackManager();
    const QUuid stack = studio.request(stacks.createStack("Lab", {}, {studio.id(0), studio.id(1)}, 0))->created;
    const QString problem = "'web' is still starting. Try again once it runs.";
    // Old news is dropped first, because the same refusal from an earlier call would pass as a new
    // one. Only the end is compared, since a command may put words of its own before it.
    const auto isRefused = [&](Operation operation) {
        studio.forgetNews();
        return !studio.request(std::move(operation)) && studio.error().endsWith(problem);
    };
    studio.report(VMRunState::starting, 1);
    EXPECT_TRUE(isRefused(stacks.stopStack(stack))) << qPrintable(studio.error());
    EXPECT_TRUE(isRefused(stacks.hibernateStack(stack))) << qPrintable(studio.error());

    // No engine has it yet when one link follows the other.
    studio.report(VMRunState::stopped, 1);
    QFile::remove(studio.machine(1).diskImagePath()); // so that nothing boots
    // The start has been asked for while the reported state is still stopped. A stop that went by
    // the state alone would claim success and let the machine boot afterwards.
    Operation start = studio->startMachine(studio.id(1));
    EXPECT_TRUE(isRefused(studio->handleURLCommand(*VMURLCommand::parse(QUrl("vexovm://stop/web")))));
    EXPECT_FALSE(studio.request(std::move(start)));
    // The start has failed and is over, so nothing stands in the way of stopping any more.
    EXPECT_TRUE(studio.request(stacks.stopStack(stack)));
}

TEST(Stacks, ABlueprintOfThreeBootsInOrderHibernatesAndStops) {
    TestStudio studio;
    studio->openFiles(
        {blueprintFile(studio, "stack: Lab\nstagger_seconds: 1\nvms: [{name: a}, {name: b}, {name: c}]")});
    ASSERT_TRUE(eventually([&] { return studio.status() == "Provisioned 3 VM(s) from blueprint 'Lab'!"; }))
        << qPrintable(studio.error());
    const VMStackSpec stack = studio->stacks->first();
    EXPECT_EQ(studio->selectedMachine()->name, "a");
    // Each new machine gets a guest that can boot, before the stack is started.
    for (const QUuid& id : stack.machineIDs)
        studio->updateMachine(id, [](auto& machine) { SshGuest::arm64().installLight(machine); });
    const auto all = [&](auto holds) {
        return eventually(
            [&] { return std::ranges::all_of(stack.machineIDs, [&](QUuid id) { return holds(studio->status(id)); }); },
            300);
    };

    QStringList order;
    // The first start already renames 'c', so "c, renamed" at the end shows that the sequence
    // looks up the record when its turn comes and doesn't use a copy from the beginning.
    const auto starts = studio->events.machineWillStart.subscribe([&](const VMMachineSpec& machine, Asker) {
        order << machine.name;
        // During the pause that follows, somebody edits the last one.
        studio->updateMachine(stack.machineIDs.last(), [](auto& last) { last.name = "c, renamed"; });
    });
    // A shared folder that is absent doesn't keep 'b' from booting. The outcome names it as
    // lacking instead, so the caller can tell.
    studio->updateMachine(stack.machineIDs[1], [](auto& b) { b.sharedFolders = {{.hostPath = "/media/away"}}; });
    const auto booted = studio.request(studio->handleURLCommand(*VMURLCommand::parse(QUrl("vexovm://stack/lab"))));
    EXPECT_EQ(studio.status(), "Stack 'Lab' boot sequence complete (3 VMs).") << qPrintable(studio.error());
    EXPECT_TRUE(booted.value_or(Outcome()).lacks.contains("/media/away")) << "a script's next line may need it";
    studio->updateMachine(stack.machineIDs[1], [](auto& b) { b.sharedFolders.clear(); });
    EXPECT_EQ(order.join('|'), "a|b|c, renamed");
    ASSERT_TRUE(all([](const auto& status) { return status.guestIPAddress.has_value(); }));

    EXPECT_TRUE(studio.request(studio->stackManager().hibernateStack(stack.id))) << qPrintable(studio.error());
    EXPECT_TRUE(all([](const auto& status) { return status.state == VMRunState::hibernated; }));
    // The first that comes up without a window is shown, and nobody is torn from where they go then.
    const auto leaves = studio->events.machineWillStart.subscribe([&](const VMMachineSpec& machine, Asker) {
        // By the start of 'b' the first member is up and its serial console has been chosen. Going
        // to the dashboard now stands for a user who moves on; the members that follow must not
        // change the section again.
        if (machine.name != "b") return;
        EXPECT_EQ(*studio->selectedInspectorTab, VMInspectorTab::serialConsole);
        studio->selectedSection = VMStudioSection::dashboard;
    });
    EXPECT_TRUE(studio.request(studio->stackManager().startStack(stack.id, {.headless = true})))
        << qPrintable(studio.error());
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::dashboard);
    ASSERT_TRUE(all([](const auto& status) { return status.guestIPAddress.has_value(); }));
    // An address in the status could be left from before, so SSH has to prove that the resumed
    // guests really answer.
    for (const QUuid& id : stack.machineIDs) ASSERT_TRUE(SshGuest::arm64().answers(id));
    EXPECT_TRUE(studio.request(studio->stackManager().stopStack(stack.id)));
    EXPECT_TRUE(all([](const auto& status) { return status.state == VMRunState::stopped; }));
}

} // namespace

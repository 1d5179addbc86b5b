/*
 * Starts pairs of operations on one small real guest without waiting in between, then checks that
 * the record, the files and the saved memory still agree. SetUp leaves a shell variable in the
 * guest's memory and takes a snapshot; bringTo returns to that snapshot before each pair, and
 * check resumes the machine to ask for the variable. The requests are a table, so each of four
 * first requests meets every entry. Another test quits the studio at several moments of a resume.
 */
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include <QDir>

using Studio = VMStudioViewModel;

namespace {

// Two things are asked of a machine in the same instant, as by a person and a phone.
struct Request {
    const char* name;
    // A plain function pointer, so the lambdas below can capture nothing and get all they need as
    // arguments.
    Operation (*begin)(Studio&, QUuid);
};

// Takes the end of the list, which must not be empty. It stays the snapshot of SetUp only as long
// as newer ones are put in front.
QUuid firstSnapshot(Studio& studio, QUuid id) { return studio.requireMachine(id).snapshots.last().id; }

const Request snapshot{"snapshot", [](Studio& s, QUuid id) { return s.snapshots().createSnapshot(id, "S", {}); }};
const Request resume{"resume", [](Studio& s, QUuid id) { return s.startMachine(id, {.headless = true}); }};
const Request shutDown{"shut down", [](Studio& s, QUuid id) { return s.gracefulShutdown(id); }};
const Request grow{"grow the disk", [](Studio& s, QUuid id) { return s.disks().expandPrimaryDisk(id, 8); }};

const Request share{
    "share a folder", [](Studio& s, QUuid id) -> Operation {
        s.updateMachine(id, [](VMMachineSpec& machine) { machine.sharedFolders = {{.hostPath = machine.bundlePath}}; });
        co_return {};
    }};

// The requests that also come first are in here too, so each of them is paired with itself as
// well, such as a snapshot beside a snapshot.
const Request others[] = {
    share,
    snapshot,
    resume,
    shutDown,
    grow,
    {"snapshot with memory", [](Studio& s, QUuid id) { return s.snapshots().captureLiveRAMAndDiskSnapshot(id, "R"); }},
    {"roll back", [](Studio& s, QUuid id) { return s.snapshots().restoreSnapshot(firstSnapshot(s, id), id); }},
    {"branch",
     [](Studio& s, QUuid id) { return s.snapshots().branchNewVMFromSnapshot(firstSnapshot(s, id), id, "B"); }},
    {"hibernate", [](Studio& s, QUuid id) { return s.hibernateMachine(id); }},
    {"force off", [](Studio& s, QUuid id) { return s.forceStop(id); }},
    {"discard memory", [](Studio& s, QUuid id) { return s.snapshots().discardHibernatedState(id); }},
};

struct OverlappingRequests : testing::Test {
    TestStudio studio{{"tiny"}, [](auto& state) {
                          VMMachineSpec& machine = state.machines[0];
                          TinyGuest::arm64().install(machine);
                          machine.autoExpandDisk = false;
                      }};
    const QUuid id = studio.id();

    VMRunState state() const { return studio->status(id).state; }
    // Reports a missing text with the studio's error and the whole serial output, and returns the
    // result so that a caller can stop on it.
    bool says(const QString& text) const {
        const bool said = eventually([&] { return studio->serialBuffers.value(id).contains(text); });
        if (!said) ADD_FAILURE() << qPrintable(studio.error() + studio->serialBuffers.value(id));
        return said;
    }

    // Hibernated, with one snapshot that holds the same memory.
    void SetUp() override {
        studio.request(studio->startMachine(id, {.headless = true}));
        ASSERT_TRUE(says("Ready at"));
        // The variable lives in the guest's memory alone, so finding 42 later proves that this
        // memory came back. The quotes in st''ored keep the echoed command line from matching; the
        // word appears whole only in its output.
        studio->sendSerialLine(id, "kept=$((6 * 7)); echo st''ored");
        ASSERT_TRUE(says("stored"));
        studio.request(studio->snapshots().captureLiveRAMAndDiskSnapshot(id, "first"));
        ASSERT_EQ(state(), VMRunState::hibernated) << qPrintable(studio.error());
    }
    // An active machine is forced off before the rollback. The rollback always ends in
    // hibernation, from which the other two states are made: starting gives a running machine,
    // discarding the memory a stopped one.
    void bringTo(VMRunState wanted) {
        if (facts(state()).isActive) studio.request(studio->forceStop(id));
        studio.request(studio->snapshots().restoreSnapshot(firstSnapshot(*studio.studio, id), id));
        ASSERT_EQ(state(), VMRunState::hibernated) << qPrintable(studio.error());
        if (wanted == VMRunState::running) studio.request(studio->startMachine(id, {.headless = true}));
        if (wanted == VMRunState::stopped) studio.request(studio->snapshots().discardHibernatedState(id));
        ASSERT_EQ(state(), wanted) << qPrintable(studio.error());
    }

    // Whatever came first and whatever was refused: record and files agree, and a memory that is there comes back.
    void check() {
        EXPECT_TRUE(eventually([&] { return studio->work().inProgress().isEmpty() && !*studio->isBusy; }));
        const VMMachineSpec machine = *studio->machine(id);
        // Shifting by 30 turns bytes into whole GiB: 8589934592 >> 30 is 8.
        EXPECT_EQ(machine.diskSizeGB, QFileInfo(machine.diskImagePath()).size() >> 30);
        for (const VMExtraDisk& disk : machine.extraDisks) EXPECT_TRUE(QFileInfo::exists(machine.extraDiskPath(disk)));
        // The directory must hold exactly the files that the snapshots name, so both a missing
        // file and a leftover one fail, hidden ones included.
        QStringList files;
        for (const VMSnapshot& made : machine.snapshots)
            for (const QString& file : DiskAndAPFSSnapshotEngine::snapshotFiles(made, machine))
                files << QFileInfo(file).fileName();
        files.sort();
        EXPECT_EQ(QDir(machine.snapshotsDirectory()).entryList(QDir::Files | QDir::Hidden, QDir::Name), files);
        EXPECT_EQ(VMMachineClaim::holder(machine.bundlePath).has_value(), facts(state()).isActive);
        if (facts(state()).isActive) return;
        EXPECT_EQ(state() == VMRunState::hibernated, machine.hasHibernatedState());
        if (state() != VMRunState::hibernated) return;
        // Without this, an answer from an earlier round could pass for the new one.
        studio->clearSerialOutput(id);
        studio.request(studio->startMachine(id, {.headless = true}));
        EXPECT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
        studio->sendSerialLine(id, "echo still=$kept");
        EXPECT_TRUE(says("still=42"));
    }

    void overlap(const Request& first, VMRunState from) {
        for (const Request& second : others) {
            SCOPED_TRACE(std::string(first.name) + ", " + second.name);
            bringTo(from);
            studio.desktop.buttons.clear(); // every question is declined
            // Both are begun before either is awaited. Their outcomes are dropped, since either
            // may be refused; only what they leave behind is judged.
            auto one = Platform::Failure::of(studio->requested(first.begin(*studio.studio, id)));
            auto two = Platform::Failure::of(studio->requested(second.begin(*studio.studio, id)));
            await(std::move(one));
            await(std::move(two));
            check();
            // A failed ASSERT in bringTo or check leaves just that function, so the loop has to be
            // ended here.
            if (HasFatalFailure()) return;
        }
    }
};

// At whatever moment of its way back: the memory is saved again, or still where it was.
TEST_F(OverlappingRequests, QuittingDuringAResume) {
    for (const int delay : {0, 10, 30, 50, 200}) {
        SCOPED_TRACE(delay);
        // This copy of the record never changes, yet hasHibernatedState does below, because the
        // answer comes from the files.
        const VMMachineSpec machine = *studio->machine(id);
        ASSERT_TRUE(machine.hasHibernatedState());
        auto start = Platform::Failure::of(studio->requested(resume.begin(*studio.studio, id)));
        ASSERT_TRUE(eventually([&] { return !machine.hasHibernatedState(); }));
        QElapsedTimer timer;
        timer.start();
        // Used as a pause whose result doesn't matter: it lets the resume go on for the given
        // milliseconds after the saved memory has gone.
        eventually([&] { return timer.elapsed() >= delay; });
        await(studio->shutdownAllForTermination(true));
        await(std::move(start));
        ASSERT_TRUE(machine.hasHibernatedState());
        // The old studio has to go first: a plain assignment would construct the new one while the
        // old one still lived.
        studio.studio.reset();
        studio.studio = std::make_unique<Studio>(studio.store, studio.desktop);
        ASSERT_TRUE(eventually([&] { return state() == VMRunState::hibernated; }));
    }
    check();
}

TEST_F(OverlappingRequests, BesideASnapshot) { overlap(snapshot, VMRunState::hibernated); }
TEST_F(OverlappingRequests, BesideAResume) { overlap(resume, VMRunState::hibernated); }
TEST_F(OverlappingRequests, BesideAShutdown) { overlap(shutDown, VMRunState::running); }
TEST_F(OverlappingRequests, BesideAGrowingDisk) { overlap(grow, VMRunState::stopped); }

} // namespace

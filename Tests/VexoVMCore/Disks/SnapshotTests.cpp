/*
 * Exercises snapshots, the saved memory of hibernated machines, throwaway burner copies and the
 * order in which the snapshot tree is drawn. Most tests of files start from a hibernated machine
 * whose live files were altered after its snapshot, so that the first byte of a file tells whether
 * it is the old or the new one. The recurring rule is that a memory may come back only together
 * with the disks it was saved with, which is judged by recorded file times. For that reason the
 * order of writes, waits and copies matters throughout.
 */
#include "Platform/Virtualization/Memory/SavedState.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/VMSnapshotTreeBuilder.h"
#include <sys/mount.h>

namespace {

QByteArray firstByte(const QString& path) { return Machine::read(path, 0, 1); }

// A failed command marks the test as failed, but ASSERT_EQ leaves only this function and the
// caller goes on.
void run(const QStringList& command) { ASSERT_EQ(QProcess::execute(command[0], command.mid(1)), 0); }

// A hibernated machine with a data disk, and a snapshot of it.
struct Hibernated : Machine {
    // Disk, firmware and memory begin with a, f and m in the snapshot and with b, F and M
    // afterwards. The data disk is not touched again, so its recorded time still holds.
    Hibernated() {
        spec.extraDisks.append(Engine::createSecondaryDisk(claim(), spec, QStringLiteral("  "), 1, false));
        write(spec.efiVariableStorePath(), 0, "firmware 1");
        write(spec.savedStatePath(), 0, savedMemory());
        Platform::MachineConfiguration disks;
        disks.disks = {{.source = spec.diskImagePath()}, {.source = dataDisk()}};
        // Comes after the last write to both disks and before the snapshot: a later write would
        // make the recorded times wrong, and the snapshot has to copy a memory that already has
        // them.
        Platform::SavedState::addDiskTimes(spec.savedStatePath(), disks);
        snapshot = Engine::createSnapshot(claim(), spec, QStringLiteral(" "), QStringLiteral("why"));
        // Overwrites one byte and leaves the rest, as write does not shorten a file.
        write(spec.diskImagePath(), 0, "b");
        write(spec.efiVariableStorePath(), 0, "F");
        write(spec.savedStatePath(), 0, "M");
    }
    // Needs a snapshot that still has a memory; the name is read without a check.
    QString memoryCopy() const { return spec.snapshotFilePath(*snapshot.savedStateCloneFilename); }
    QString dataDisk() const { return spec.extraDiskPath(spec.extraDisks[0]); }
    // With -a the copy keeps the file times, with -r it gets new ones. From here on the machine is
    // the copy, while the original stays where it was.
    void copyAway(const char* how) {
        const QString to = folder.filePath(QStringLiteral("copy"));
        run({"cp", how, spec.bundlePath, to});
        spec.bundlePath = to;
    }
    // True only if the memory came back too; the disks may well have been restored when this is
    // false.
    bool restore() const { return Engine::restoreSnapshot(claim(), snapshot, spec); }
    VMSnapshot snapshot;
};

TEST(Snapshots, BringBackDiskFirmwareAndMemory) {
    const Hibernated machine;
    EXPECT_EQ(machine.spec.extraDisks[0].name, QStringLiteral("Data Disk"));
    EXPECT_EQ(machine.snapshot.name, QStringLiteral("Snapshot"));
    // The two written pieces of 1 MiB each at the ends of the disk are the least that must be
    // counted.
    EXPECT_GE(machine.snapshot.logicalDiskBytes, 2 * Machine::MiB);
    EXPECT_FALSE(machine.snapshot.auxCloneFilename);
    EXPECT_TRUE(machine.restore());
    EXPECT_EQ(firstByte(machine.spec.diskImagePath()), QByteArray("a"));
    EXPECT_EQ(firstByte(machine.spec.efiVariableStorePath()), QByteArray("f"));
    EXPECT_EQ(firstByte(machine.spec.savedStatePath()), QByteArray("m"));
    // The disk is 4 GB long with 2 MiB of data, so this fails if a restore fills the hole with
    // zeros.
    EXPECT_LT(Engine::actualAllocatedBytes(machine.spec.diskImagePath()), 3 * Machine::MiB);
}

TEST(Snapshots, LeaveTheMachineToTheOthersWhoMayUseIt) {
    const Hibernated machine;
    const QString disk = machine.spec.diskImagePath();
    const auto forFamily = Platform::Files::privateFile | QFile::ReadGroup | QFile::WriteGroup;
    // A restore puts another file in the disk's place, which must take over the permissions of the
    // one before, or the group would be shut out.
    ASSERT_TRUE(QFile::setPermissions(disk, forFamily));
    machine.restore();
    EXPECT_TRUE(QFile::permissions(disk).testFlags(forFamily));
}

TEST(Snapshots, AnX86MachineGetsTheBootEntriesThatFitItsDisk) {
    Machine machine;
    machine.spec.architecture = VMArchitecture::x86_64QEMU;
    const QString variables = machine.spec.x86VariableStorePath();
    const auto branchGets = [&](const VMSnapshot& snapshot) {
        return firstByte(Engine::branchMachineFromSnapshot(machine.claim(), snapshot, machine.spec, {}, machine.root())
                             .machine.x86VariableStorePath());
    };
    // Taken before the file with the boot entries exists, so this snapshot has none. A branch from
    // it gets those that the machine has at that time.
    const VMSnapshot without = Engine::createSnapshot(machine.claim(), machine.spec, {}, {});
    Machine::write(variables, 0, "first system");
    const VMSnapshot snapshot = Engine::createSnapshot(machine.claim(), machine.spec, {}, {});
    // Covers only the start of the longer text before it; the tests look at no more than the first
    // byte.
    Machine::write(variables, 0, "second");

    EXPECT_EQ(branchGets(snapshot), QByteArray("f"));
    EXPECT_EQ(branchGets(without), QByteArray("s"));
    const auto clone = VMManagerService::cloneMachine(machine.claim(), machine.spec, {}, machine.root());
    EXPECT_EQ(firstByte(clone.machine.x86VariableStorePath()), QByteArray("s"));
    Engine::restoreSnapshot(machine.claim(), snapshot, machine.spec);
    EXPECT_EQ(firstByte(variables), QByteArray("f"));
}

TEST(Snapshots, BringBackTheHardwareThatTheirDiskAndMemoryFit) {
    Hibernated machine;
    const VMMachineSpec then = machine.spec;
    machine.spec.cpuCount = then.cpuCount + 1;
    machine.spec.architecture = VMArchitecture::x86_64QEMU; // as for another disk that was tried
    machine.spec.bootMode = VMBootMode::studioBIOS;
    machine.spec.networkMode = VMNetworkMode::isolated; // somebody tries suspicious software
    machine.spec.enableAudio = false;
    // Architecture and boot mode have to fit the old disk and so come from the snapshot. Network
    // and audio are the user's present choice: a branch must not reconnect a machine that has been
    // isolated since.
    const auto expectBranchWith = [&](qint64 processors) {
        const auto branch =
            Engine::branchMachineFromSnapshot(machine.claim(), machine.snapshot, machine.spec, {}, machine.root())
                .machine;
        EXPECT_EQ(branch.cpuCount, processors);
        EXPECT_EQ(std::pair(branch.architecture, branch.bootMode), std::pair(then.architecture, then.bootMode));
        EXPECT_EQ(branch.networkMode, VMNetworkMode::isolated);
        EXPECT_FALSE(branch.enableAudio);
    };
    expectBranchWith(then.cpuCount);
    // A saved memory ties the branch to the processor count of its time. Without one, the present
    // count stays, which is one higher.
    machine.snapshot.savedStateCloneFilename.reset(); // a disk alone fits any number of processors
    expectBranchWith(then.cpuCount + 1);
}

// It was taken right after the disk had grown, as before each boot, and then the guest's partition followed.
TEST(Snapshots, KnowWhetherThePartitionHasYetToGrow) {
    Machine machine;
    machine.spec.pendingAutoGrowPartition = true;
    const VMSnapshot snapshot = Engine::createSnapshot(machine.claim(), machine.spec, {}, {});
    machine.spec.pendingAutoGrowPartition = false;
    // The disk of the snapshot still has the small partition, so the pending growth has to return
    // with it, or the guest's partition would stay small.
    Engine::adoptHardware(machine.spec, snapshot, false);
    EXPECT_TRUE(machine.spec.pendingAutoGrowPartition);
}

TEST(Snapshots, MemoryNeverComesBackOverDisksThatItDoesNotKnow) {
    // Each change spoils one condition for the memory, on a machine of its own.
    const struct {
        const char* name;
        std::function<void(Hibernated&)> change;
    } cases[] = {
        {"the data disk was written since", [](Hibernated& m) { Machine::write(m.dataDisk(), 9, "x"); }},
        {"an earlier backup of the data disk was put back, times and all",
         [](Hibernated& m) {
             // Makes the time older, not newer: asking only whether the disk was written since
             // would miss this, so the times must be equal.
             run({"touch", "-d", "1 hour ago", m.dataDisk()});
         }},
        {"everything was copied without its times", [](Hibernated& m) { m.copyAway("-r"); }},
        {"a QEMU that emulates more than this one wrote it",
         [](Hibernated& m) { Machine::write(m.memoryCopy(), 0, Machine::savedMemory("99.0.0")); }},
        {"it needs a disk on the network, which the machine has no more",
         [](Hibernated& m) {
             Machine::write(m.memoryCopy(), 0, "machine memory 1\n{\"hardware\":[],\"diskSizes\":[0]}\n");
         }},
        {"a disk on the network may have been", [](Hibernated& m) { m.spec.nbdDisks.append(VMNetworkBlockDisk()); }},
        {"its copy is gone", [](Hibernated& m) { QFile::remove(m.memoryCopy()); }},
        {"the snapshot never had any", [](Hibernated& m) { m.snapshot.savedStateCloneFilename.reset(); }},
    };
    for (const auto& c : cases) {
        Hibernated machine;
        QThread::msleep(10); // longer than the clock of file systems takes for a tick
        c.change(machine);
        // The restore goes on without the memory: the disk returns, and no saved memory is left,
        // not even the live one, which belongs to the disk that was just replaced.
        EXPECT_FALSE(machine.restore()) << c.name;
        EXPECT_EQ(firstByte(machine.spec.diskImagePath()), QByteArray("a")) << c.name;
        EXPECT_FALSE(machine.spec.hasHibernatedState()) << c.name;
    }
}

TEST(Snapshots, KeepTheirMemoryOnAnotherDrive) {
    Hibernated machine;
    // Lets the clock move on, so that a copy that failed to keep the times would differ from the
    // recorded ones.
    QThread::msleep(10);
    // The counterpart to the copy made with -r: the paths are new but the times are kept, and that
    // is enough for the memory to be accepted.
    machine.copyAway("-a");
    EXPECT_TRUE(machine.restore());
}

TEST(Snapshots, ARestoreThatFailsKeepsDiskAndMemory) {
    const Hibernated machine;
    // A folder with something in it now stands at the disk's path, and a file can't be renamed
    // over it. The failure comes late, when the live memory could already have been given up.
    QFile::rename(machine.spec.diskImagePath(), machine.spec.diskImagePath() + QStringLiteral(".real"));
    QDir().mkpath(machine.spec.diskImagePath() + QStringLiteral("/in the way")); // the last rename fails
    EXPECT_THROW(machine.restore(), Platform::Files::Error);
    EXPECT_EQ(firstByte(machine.spec.savedStatePath()), QByteArray("M"));
    QDir(machine.spec.diskImagePath()).removeRecursively();
    EXPECT_TRUE(machine.restore()); // also where the disk is missing
}

TEST(SavedMemory, ThatIsAsideWhenTheProgramIsKilledIsLostOnlyWithItsDisk) {
    for (const bool isDiskReplaced : {false, true}) {
        const Hibernated machine;
        // The temporary object is gone after this line and the memory is still aside, which is how
        // a killed program leaves it.
        SavedMemory(machine.spec).putAside();
        ASSERT_FALSE(machine.spec.hasHibernatedState());
        QThread::msleep(10);
        if (isDiskReplaced) Machine::write(machine.spec.diskImagePath(), 0, "another");
        // The sweep of burner copies also settles such memories: it puts one back if the disk is
        // unchanged and drops it otherwise, since resuming it over another disk would damage that.
        Engine::sweepOrphanBurnerSessions({machine.spec});
        EXPECT_EQ(machine.spec.hasHibernatedState(), !isDiskReplaced);
        EXPECT_FALSE(QFileInfo::exists(machine.spec.bundlePath + QStringLiteral("/BurnerSessions")));
    }
}

TEST(SavedMemory, ThatIsAsideOnAReadOnlyDriveKeepsNothingElseFromBeingSwept) {
    const SmallDrive drive(1);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const Machine machine;
    const QString burner = Engine::prepareBurnerClone(machine.claim(), machine.spec);
    VMMachineSpec other = machine.spec;
    other.bundlePath = drive.path() + QStringLiteral("/other.vexovm");
    Machine::write(other.diskImagePath(), 0, "disk");
    Machine::write(other.savedStatePath(), 0, "memory");
    SavedMemory(other).putAside();
    const QByteArray place = QFile::encodeName(drive.path());
    // From here on the memory can't be moved back, so the sweep meets a failure at this machine.
    ASSERT_EQ(::mount("small", place.constData(), "tmpfs", MS_REMOUNT | MS_RDONLY, nullptr), 0);
    // The machine on the read-only drive comes first, so the other one's copy is reached only if
    // that failure does not end the sweep.
    Engine::sweepOrphanBurnerSessions({other, machine.spec});
    EXPECT_FALSE(QFileInfo::exists(burner));
}

// A guest that goes on frees the gigabytes that its memory takes there.
TEST(SavedMemory, IsPutAsideOnAFullDrive) {
    const QTemporaryDir drive;
    const QByteArray place = QFile::encodeName(drive.path());
    // Four inodes are used up by the drive's top folder, the bundle, the disk and the memory.
    // Putting the memory aside must therefore manage without creating a file or folder.
    if (::mount("full", place.constData(), "tmpfs", 0, "nr_inodes=4") != 0) GTEST_SKIP() << "only root can mount one";
    VMMachineSpec machine;
    machine.bundlePath = drive.filePath(QStringLiteral("web.vexovm"));
    ASSERT_TRUE(QDir().mkpath(machine.bundlePath));
    for (const QString& file : {machine.diskImagePath(), machine.savedStatePath()})
        EXPECT_TRUE(QFile(file).open(QFile::WriteOnly)) << qPrintable(file);
    EXPECT_FALSE(QDir().mkdir(drive.filePath(QStringLiteral("more")))) << "it is full";
    EXPECT_NO_THROW(SavedMemory(machine).putAside());
    EXPECT_FALSE(machine.hasHibernatedState());
    ::umount(place.constData());
}

TEST(Snapshots, ABranchIsAMachineOfItsOwn) {
    Hibernated machine;
    machine.spec.isLocked = machine.spec.autoStartOnAppLaunch = true;
    machine.spec.cloudInit = VMCloudInitConfig();
    // The disk in the snapshot is older than this growth, so the branch has to report 4 GB and not
    // 96.
    machine.spec.diskSizeGB = 96; // grown since
    const auto branch = Engine::branchMachineFromSnapshot(machine.claim(), machine.snapshot, machine.spec,
                                                          QStringLiteral(" "), machine.root())
                            .machine;
    EXPECT_EQ(branch.name, QStringLiteral("Dev — Snapshot"));
    EXPECT_EQ(branch.notes, QStringLiteral("Branched from 'Dev' snapshot 'Snapshot'"));
    EXPECT_EQ(firstByte(branch.diskImagePath()), QByteArray("a"));
    EXPECT_EQ(branch.diskSizeGB, 4);
    EXPECT_TRUE(branch.hasHibernatedState());
    EXPECT_TRUE(QFileInfo::exists(branch.extraDiskPath(branch.extraDisks[0])));
    // Both machines may run in one network, where a shared address would make them collide.
    EXPECT_NE(branch.macAddress, machine.spec.macAddress);
    EXPECT_FALSE(branch.isLocked || branch.autoStartOnAppLaunch || branch.cloudInit || !branch.snapshots.isEmpty());
}

// Its guest writes to its data disks meanwhile: they are copied at one instant, or not at all.
TEST(Snapshots, ARunningMachineIsBranchedWhereDisksShareTheirBlocks) {
    const Hibernated machine;
    // Whether blocks can be shared depends on the file system below the temporary folder, so it is
    // tried out first and the expected outcome follows from that.
    const bool canShare = Engine::cloneFileAPFS(machine.dataDisk(), machine.folder.filePath(QStringLiteral("probe")));
    const auto claim = machine.claim(Use::running);
    bool isBranched = true;
    try {
        Engine::branchMachineFromSnapshot(claim, machine.snapshot, machine.spec, {}, machine.root());
    } catch (const Platform::Error& error) {
        isBranched = false;
        // Where sharing is impossible, only this refusal will do; a plain copy could catch the
        // data disk halfway through a write.
        EXPECT_TRUE(error.text().startsWith(u"Stop or Hibernate the VM first")) << qPrintable(error.text());
    }
    EXPECT_EQ(isBranched, canShare);
}

// The letter decides the id, so calls with the same letter mean the same snapshot, and
// snapshot('b').id can serve as an expected parent. It also gives the time: a is 97 seconds and b
// is 98, so the alphabet runs from old to new unless a second is passed.
VMSnapshot snapshot(char name, std::optional<char> parent = {}, int second = 0) {
    const auto id = [](char c) { return QUuid(uint(c), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0); };
    VMSnapshot made{.id = id(name), .name = QString(QLatin1Char(name))};
    if (parent) made.parentSnapshotID = id(*parent);
    made.createdAt = QDateTime::fromSecsSinceEpoch(second ? second : name);
    return made;
}

TEST(Snapshots, RetentionTakesTheOldestAutomaticOnesAndKeepsTheTreeWhole) {
    VMMachineSpec machine{.maxAutoSnapshots = 1};
    // A chain listed newest first, each the child of the next. Automatic are d by its notes and c
    // and a by their names; b only sounds so, as its origin is a person.
    machine.snapshots = {snapshot('e', 'd'), snapshot('d', 'c'), snapshot('c', 'b'), snapshot('b', 'a'), snapshot('a')};
    machine.snapshots[1].notes = QStringLiteral("Auto boot");                                // d
    machine.snapshots[2].name = machine.snapshots[4].name = QStringLiteral("Auto snapshot"); // c, a
    machine.snapshots[3].name = QStringLiteral("Auto login works");                          // b
    machine.snapshots[3].origin = VMSnapshotOrigin::person;
    machine.activeSnapshotID = machine.snapshots[2].id;
    // With a limit of one, the newest automatic snapshot d stays, and c and a go. Then d hangs on
    // b in place of c, b loses its parent a and becomes a root, and the active mark moves from c
    // to b.
    const auto removed = Engine::enforceAutoSnapshotRetention(machine);
    EXPECT_EQ(removed.size(), 2);
    ASSERT_EQ(machine.snapshots.size(), 3);
    EXPECT_EQ(machine.snapshots[1].parentSnapshotID, snapshot('b').id);
    EXPECT_EQ(machine.snapshots[2].parentSnapshotID, std::nullopt);
    EXPECT_EQ(machine.activeSnapshotID, snapshot('b').id);
    // A second pass finds the limit kept and removes nothing.
    EXPECT_TRUE(Engine::enforceAutoSnapshotRetention(machine).isEmpty());
}

TEST(BurnerSessions, AreCopiesThatTheNextLaunchSweeps) {
    const Hibernated machine;
    Machine::write(machine.spec.x86VariableStorePath(), 0, "boot entries");
    const QString first = Engine::prepareBurnerClone(machine.claim(), machine.spec);
    const QString second = Engine::prepareBurnerClone(machine.claim(), machine.spec);
    EXPECT_NE(first, second);
    // Disks and firmware are copied, but neither the saved memory nor the snapshots.
    EXPECT_EQ(Machine::contents(first).keys(),
              (QStringList{QStringLiteral("Disks"), QStringLiteral("Disks/") + machine.spec.extraDisks[0].filename,
                           QStringLiteral("disk.img"), QStringLiteral("efi-nvram.bin"),
                           QStringLiteral("qemu-edk2-vars.fd")}));
    // A hidden file, which a plain listing leaves out, must not keep the folder from being
    // removed.
    Machine::write(first + QStringLiteral("/.hidden"), 0, "x");
    // Returns how many copies were removed. The empty machine has no bundle and must not disturb
    // the count.
    EXPECT_EQ(Engine::sweepOrphanBurnerSessions({machine.spec, VMMachineSpec()}), 2);
    EXPECT_FALSE(QFileInfo::exists(QFileInfo(first).path()));
    EXPECT_EQ(Engine::sweepOrphanBurnerSessions({machine.spec}), 0);
}

// One word a row: name, depth, "." for the last sibling, the guides, the number of children, "*" for the active one.
QString drawn(const QList<VMSnapshot>& snapshots, std::optional<QUuid> active = {}) {
    QStringList rows;
    for (const auto& node : VMSnapshotTreeBuilder::buildTree(snapshots, active)) {
        QString row =
            node.snapshot.name + QString::number(node.depth) + (node.isLastSibling ? QStringLiteral(".") : QString());
        // One guide for each entry that the node has: a bar where siblings of that ancestor still
        // follow below, else a space.
        for (bool more : node.ancestorHasMoreSiblings) row += more ? u'|' : u' ';
        rows.append(row + QString::number(node.childrenCount) +
                    (node.isActiveBranchTip ? QStringLiteral("*") : QString()));
    }
    return rows.join(u',');
}

TEST(SnapshotTree, IsDrawnInDepthFirstOrder) {
    const auto s = [](auto... args) { return snapshot(args...); };
    EXPECT_EQ(drawn({}), QString());
    // Read c2. 0* as depth 2, last sibling, a blank guide because b has no sibling after it, no
    // children, active.
    EXPECT_EQ(drawn({s('c', 'b'), s('a'), s('b', 'a')}, s('c').id), QStringLiteral("a0.1,b1.1,c2. 0*"));
    // Siblings come oldest first, whatever the order of the list. As c follows b, b has no dot and
    // its child d gets a bar.
    EXPECT_EQ(drawn({s('d', 'b'), s('c', 'a'), s('b', 'a'), s('a')}), QStringLiteral("a0.2,b11,d2.|0,c1.0"));
    // Both count as roots. Their times are equal, and a comes first although b is listed first.
    EXPECT_EQ(drawn({s('b', 'x', 1), s('a', 'a', 1)}), QStringLiteral("a00,b0.0")); // no such parent; its own parent
    // Neither has a root above it, so the walk has to begin somewhere in the circle: it takes the
    // older one, and shows each once.
    EXPECT_EQ(drawn({s('b', 'a'), s('a', 'b')}), QStringLiteral("a0.1,b1.0"));      // a circle
    EXPECT_EQ(drawn({s('b', 'a'), s('a', 'b'), s('z')}), QStringLiteral("z0.0,a01,b1.0"));
}

TEST(SnapshotTree, TakesAChainOfAnyLength) {
    // Each snapshot is the child of the one before it. Walking this with one nested call per level
    // could exhaust the stack.
    QList<VMSnapshot> chain{{.id = QUuid::createUuid()}};
    while (chain.size() < 30'000) chain.append({.id = QUuid::createUuid(), .parentSnapshotID = chain.last().id});
    const auto rows = VMSnapshotTreeBuilder::buildTree(chain, {});
    ASSERT_EQ(rows.size(), chain.size());
    // The first has depth 0, so the last of 30000 has 29999.
    EXPECT_EQ(rows.last().depth, chain.size() - 1);
}

} // namespace

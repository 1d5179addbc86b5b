/*
 * Tests disk images, their copies, the marks for unrecorded files and the claims on machines,
 * using real files in a temporary folder. Most tests build a Machine, run one engine operation
 * through a claim on it, and then compare sizes, bytes or a map of the folder's contents with what
 * was there before. Failures are provoked by file size limits, stop requests from progress
 * callbacks, child processes that die by SIGKILL, and qemu-io processes that hold a disk open. The
 * replaced fsync records which paths reach the drive, in order, in a list that the whole process
 * shares.
 */
#include "Tests/Support/Eventually.h"
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/Compaction.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include <QProcess>
#include <QStorageInfo>
#include <csignal>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>

// Grows with each fsync in this process, so a test that looks at it has to clear it first.
static QStringList syncedFiles;

// In place of the C library's.
extern "C" int fsync(int descriptor) {
    // The kernel shows each open descriptor as a link to its file, which turns the bare number
    // into a path that a test can compare.
    syncedFiles += QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(descriptor));
    // The raw system call does the real work. Calling fsync by name here would end up in this
    // function again.
    return int(::syscall(SYS_fsync, descriptor));
}

namespace {

// Turns a refusal into its text, and success into an empty string. Exceptions that aren't a
// Platform::Error pass through and fail the test.
template<class F> QString problem(F work) {
    try {
        work();
        return {};
    } catch (const Platform::Error& error) {
        return error.text();
    }
}

// No file may grow beyond some size, as on a full disk.
struct SmallDisk {
    explicit SmallDisk(rlim_t limit) {
        ::getrlimit(RLIMIT_FSIZE, &before);
        // Without this, the first write beyond the limit would kill the test process. With the
        // signal ignored, the write fails with an error that the code under test can report. The
        // signal stays ignored afterwards.
        std::signal(SIGXFSZ, SIG_IGN);
        // Only the soft limit goes down. The hard limit stays as it was, because an unprivileged
        // process couldn't raise it again in the destructor.
        const rlimit small{limit, before.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
    }
    ~SmallDisk() { ::setrlimit(RLIMIT_FSIZE, &before); }
    rlimit before;
};

TEST(DiskImages, AreHolesOfTheWantedSize) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("new/disk.img"));
    // These lie just outside the accepted range: 4096 GB is still made below, while 4097 GB is
    // refused. The refusal has to come before the file is created, as the check after the loop
    // shows.
    for (qint64 size : {0, -1, 4097})
        EXPECT_EQ(problem([&] { Engine::createSparseRawDisk(path, size); }),
                  QStringLiteral("Invalid virtual disk size: %1 GB.").arg(size));
    EXPECT_FALSE(QFileInfo::exists(path));
    // The second round meets the 4096 GB file of the first, so this also covers replacing an
    // existing image by a smaller one.
    for (qint64 size : {4096, 1}) {
        Engine::createSparseRawDisk(path, size);
        EXPECT_EQ(Engine::logicalFileSizeBytes(path), size * GiB);
        EXPECT_LT(Engine::actualAllocatedBytes(path), 65536);
    }
    // In Qt's permission bits, 0x70 stands for the group and 0x07 for others, so neither may read,
    // write or execute the image.
    EXPECT_EQ(QFile::permissions(path) & 0x77, 0);
}

TEST(DiskImages, OnlyGrow) {
    const Machine machine;
    const QString disk = machine.spec.diskImagePath();
    // The machine's disk has 4 GB at first. Asking for 4 GB again counts as shrinking, so a size
    // must be strictly larger to be taken.
    const auto grow = [&](qint64 size) {
        return problem([&] { Engine::expandSparseRawDisk(machine.claim(), disk, size); });
    };
    EXPECT_TRUE(grow(4).startsWith(QStringLiteral("Cannot shrink disk from 4 GB to 4 GB")));
    EXPECT_EQ(grow(5000), QStringLiteral("Invalid virtual disk size: 5000 GB."));
    EXPECT_EQ(grow(5), QString());
    EXPECT_EQ(Engine::logicalFileSizeBytes(disk), 5 * GiB);
    EXPECT_EQ(machine.read(disk, 0, 3), QByteArray("aaa"));
}

TEST(DiskImages, ACopyKeepsTheHolesAndReportsItsProgress) {
    const Machine machine;
    const QString copy = machine.folder.filePath(QStringLiteral("copy.img"));
    qint64 done = 0, total = 0;
    Engine::cloneFileAPFS(machine.spec.diskImagePath(), copy,
                          {.progress = [&](qint64 d, qint64 t) { done = d, total = t; }});
    EXPECT_EQ(Engine::logicalFileSizeBytes(copy), 4 * GiB);
    EXPECT_LT(Engine::actualAllocatedBytes(copy), 3 * Machine::MiB);
    // Reads across the edge of a hole: the byte before 3000 MiB was never written and reads as
    // zero, and the two after it are data. The explicit length is needed because the expected text
    // begins with a null byte.
    EXPECT_EQ(Machine::read(copy, 3000 * Machine::MiB - 1, 3), QByteArray("\0zz", 3));
    EXPECT_GE(total, 2 * Machine::MiB);
    EXPECT_EQ(done, total);
}

// As on drives that don't tell their holes, and after a guest has zeroed its free space.
TEST(DiskImages, ACopyLeavesWrittenZerosOut) {
    const Machine machine;
    const QString copy = machine.folder.filePath(QStringLiteral("copy.img"));
    // Writes real zeros from 64 to 128 MiB, in eight pieces of 8 MiB. They take up blocks, unlike
    // holes, which the assertion below confirms before the copy is judged.
    for (int i = 0; i < 8; ++i)
        Machine::write(machine.spec.diskImagePath(), (64 + 8 * i) * Machine::MiB, QByteArray(8 * Machine::MiB, '\0'));
    ASSERT_GT(Engine::actualAllocatedBytes(machine.spec.diskImagePath()), 64 * Machine::MiB);
    // A true result means that the copy shares its blocks with the source. The zeros are then
    // shared as well, and there is nothing to measure.
    if (Engine::cloneFileAPFS(machine.spec.diskImagePath(), copy)) GTEST_SKIP() << "they share their blocks here";
    EXPECT_LT(Engine::actualAllocatedBytes(copy), 3 * Machine::MiB);
    EXPECT_EQ(Machine::read(copy, 3000 * Machine::MiB - 1, 3), QByteArray("\0zz", 3));
}

TEST(DiskImages, WhatNobodyAskedForLeavesRoomOnTheDrive) {
    const Machine machine;
    const QString copy = machine.folder.filePath(QStringLiteral("copy.img"));
    // The reserve is the size of the whole drive, so no copy that needs blocks of its own can
    // leave that much free. Only a copy that shares its blocks may go through.
    const VMDiskWork work{.reserve = QStorageInfo(machine.folder.path()).bytesTotal()};
    bool shares = false;
    const QString refusal = problem([&] { shares = Engine::cloneFileAPFS(machine.spec.diskImagePath(), copy, work); });
    EXPECT_TRUE(shares || refusal.contains(QStringLiteral("It would leave less than"))) << qPrintable(refusal);
    EXPECT_EQ(QFileInfo::exists(copy), shares);
}

TEST(DiskImages, ACopyThatFailsOrIsStoppedLeavesEverythingAsItWas) {
    const Machine machine;
    const QString copy = machine.folder.filePath(QStringLiteral("copy.img"));
    // The target exists already, so a failed copy must leave the old file in place and not merely
    // clean up its own.
    Machine::write(copy, 0, "old");
    const auto before = Machine::contents(machine.folder.path());
    {
        // The disk is 4 GB long and has data at 3000 MiB, so a full copy can't stay below 1 MiB.
        // The limit ends with this block, before the stop is tried.
        const SmallDisk small(Machine::MiB);
        EXPECT_THROW(Engine::cloneFileAPFS(machine.spec.diskImagePath(), copy), VMDiskError);
        EXPECT_THROW(VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("x"), machine.root()),
                     VMDiskError);
        EXPECT_THROW(Engine::createSnapshot(machine.claim(), machine.spec, {}, {}), VMDiskError);
        EXPECT_THROW(Engine::prepareBurnerClone(machine.claim(), machine.spec), VMDiskError);
    }
    std::stop_source stop;
    // The first progress report asks for the stop, so the clone is given up after it has begun.
    const VMDiskWork work{stop.get_token(), [&](qint64, qint64) { stop.request_stop(); }};
    EXPECT_THROW(
        VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("x"), machine.root(), work),
        VMDiskWorkStopped);
    auto after = Machine::contents(machine.folder.path());
    // Takes out only the entries of the folders themselves. A file left inside one has its own
    // entry and would still make the comparison fail.
    for (const char* folder : {"Snapshots", "BurnerSessions"}) // may stay, but empty
        after.remove(QStringLiteral("VMs/") + QFileInfo(machine.spec.bundlePath).fileName() + u'/' +
                     QLatin1StringView(folder));
    EXPECT_EQ(after, before);
}

// A drive may take minutes for what is still on its way to it, while everything seems to be done.
TEST(DiskImages, WhatIsGivenUpAtTheVeryEndIsNotDone) {
    const Machine machine;
    const QString archive = machine.folder.filePath(QStringLiteral("archive")),
                  image = machine.folder.filePath(QStringLiteral("image")), disk = machine.spec.diskImagePath();
    Machine::write(archive, 0, "an earlier one");
    Machine::write(image, 0, QByteArray(2 * Machine::MiB, 'i'));
    // Runs the work, asks it to stop at the report where done equals total, and tells whether the
    // files are as they were. At that moment all bytes are copied but the result must not have
    // taken its place yet.
    const auto isGivenUp = [&](const std::function<void(const VMDiskWork&)>& doIt) {
        const auto files = [&] {
            auto files = Machine::contents(machine.folder.path());
            // The manifest is left out on both sides, so a change to it alone doesn't count.
            files.removeIf([](const auto& file) { return file.key().endsWith(u"vexovm-manifest.json"); });
            return files;
        };
        const auto before = files();
        std::stop_source stop;
        const auto atTheEnd = [&](qint64 done, qint64 total) {
            if (done == total) stop.request_stop();
        };
        EXPECT_THROW(doIt({stop.get_token(), atTheEnd}), VMDiskWorkStopped);
        return files() == before;
    };
    EXPECT_TRUE(isGivenUp(
        [&](const VMDiskWork& work) { Engine::exportBundleArchive(machine.claim(), machine.spec, archive, work); }));
    EXPECT_TRUE(isGivenUp(
        [&](const VMDiskWork& work) { Engine::importPrimaryDiskImage(machine.claim(), image, disk, 4, {}, work); }));
    const VMSnapshot snapshot = Engine::createSnapshot(machine.claim(), machine.spec, {}, {});
    // Makes the disk differ from the snapshot. Otherwise a restore that went through despite the
    // stop would leave the same bytes and go unnoticed.
    Machine::write(disk, 0, "today's work");
    EXPECT_TRUE(isGivenUp(
        [&](const VMDiskWork& work) { Engine::restoreSnapshot(machine.claim(), snapshot, machine.spec, work); }));
}

// Runs the work in a forked child that ends by SIGKILL, so no destructor or exit handler tidies
// up. What the child changed in memory is lost with it, and only its files remain for the parent
// to find.
void killed(const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child == 0) {
        work();
        ::raise(SIGKILL);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
}

TEST(Unrecorded, WhatAKilledProcessLeftIsSettledByTheNextLaunch) {
    Machine machine;
    machine.spec.snapshots.append(Engine::createSnapshot(machine.claim(), machine.spec, {}, {}));
    machine.spec.extraDisks.append(Engine::createSecondaryDisk(machine.claim(), machine.spec, {}, 1, false));
    machine.wasStored();
    const auto before = Machine::contents(machine.folder.path());
    const auto clone = [&](const VMDiskWork& work) {
        VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("x"), machine.root(), work);
    };
    // In all but the last case the sweep has to remove files that the inventory doesn't name. In
    // the last, the marks cover files that it does name, so only the marks may go.
    const struct {
        const char* name;
        std::function<void()> work;
    } cases[] = {
        {"in the middle of a clone", [&] { clone({.progress = [](qint64, qint64) { ::raise(SIGKILL); }}); }},
        {"after a clone", [&] { clone({}); }},
        {"after a snapshot", [&] { Engine::createSnapshot(machine.claim(), machine.spec, {}, {}); }},
        {"after a new disk", [&] { Engine::createSecondaryDisk(machine.claim(), machine.spec, {}, 1, false); }},
        {"while what the inventory still names was to go",
         [&] {
             VMManagerService::markUnrecorded(machine.claim(), machine.spec);
             Unrecorded::mark(Engine::snapshotFiles(machine.spec.snapshots[0], machine.spec));
             Unrecorded::mark({machine.spec.extraDiskPath(machine.spec.extraDisks[0])});
         }},
    };
    for (const auto& c : cases) {
        killed(c.work);
        // Shows that the child did leave something, be it only a mark. Without this, a case that
        // did nothing would pass.
        EXPECT_GT(Machine::contents(machine.folder.path()).size(), before.size()) << c.name;
        Engine::sweepUnrecordedFiles(machine.root(), {machine.spec});
        EXPECT_EQ(Machine::contents(machine.folder.path()), before) << c.name;
    }

    // The mark of a process that still lives protects its files from the sweep, even though the
    // inventory given to it lacks the clone. Once the mark is forgotten, a child marks the same
    // machine for deletion and dies, and then the sweep does take it.
    VMMachineSpec gone = VMManagerService::cloneMachine(machine.claim(), machine.spec, {}, machine.root()).machine;
    Engine::sweepUnrecordedFiles(machine.root(), {machine.spec});
    EXPECT_TRUE(QFileInfo::exists(gone.diskImagePath())) << "this process is still at it";
    Unrecorded::forget({gone.bundlePath});
    killed([&] {
        const auto claim = VMMachineClaim::take(gone.bundlePath, Use::deleting);
        VMManagerService::markUnrecorded(claim, gone);
    });
    Engine::sweepUnrecordedFiles(machine.root(), {machine.spec});
    EXPECT_EQ(Machine::contents(machine.folder.path()), before);
}

TEST(Unrecorded, AMachinesFirstDataDiskIsSettledToo) {
    const Machine machine;
    killed([&] { Engine::createSecondaryDisk(machine.claim(), machine.spec, {}, 1, false); });
    ASSERT_EQ(QDir(machine.spec.extraDisksDirectory()).entryList(QDir::Files).size(), 1);
    Engine::sweepUnrecordedFiles(machine.root(), {machine.spec});
    EXPECT_TRUE(QDir(machine.spec.extraDisksDirectory()).isEmpty());
}

TEST(Unrecorded, RemovingSaysWhatIsLeft) {
    const Machine machine;
    try {
        // Nobody can remove a file in /proc, not even root. It comes first in the list, so the
        // disk is only gone afterwards if the removal went on past the failure.
        Unrecorded::remove({QStringLiteral("/proc/self/comm"), machine.spec.diskImagePath()});
        ADD_FAILURE();
    } catch (const Platform::Files::Error& error) {
        EXPECT_EQ(error.path, QStringLiteral("/proc/self/comm"));
    }
    EXPECT_FALSE(QFileInfo::exists(machine.spec.diskImagePath())) << "the others go";
}

// After a power cut, an inventory without the machine must meet the mark that tells of it.
TEST(Unrecorded, AMarkIsOnTheDriveBeforeAnythingElseHappens) {
    const Machine machine;
    // Drops what earlier tests and the making of the machine have synced.
    syncedFiles.clear();
    VMManagerService::markUnrecorded(machine.claim(), machine.spec);
    const QString mark =
        machine.root() + QStringLiteral("/.unrecorded-") + QFileInfo(machine.spec.bundlePath).fileName();
    // The order matters: first the mark itself, then the folder that holds its name. Without the
    // second sync, the file could be missing after a power cut although its contents were written.
    EXPECT_EQ(syncedFiles, (QStringList{mark, machine.root()}));
}

TEST(MachineClaim, HasOneHolderWhomOthersAreTold) {
    const Machine machine, other;
    std::optional claim = machine.claim(Use::exporting);
    // Copies share one hold on the machine. Resetting the first below doesn't release it, so the
    // last claim in this test is still refused.
    const std::optional copy = claim;
    EXPECT_EQ(problem([&] { machine.claim(); }), QStringLiteral("This machine is busy: it is being exported."));
    // The trailing slash is another spelling of the same folder and must lead to the same claim.
    EXPECT_EQ(problem([&] { VMMachineClaim::takeForStart(machine.spec.bundlePath + u'/'); }),
              QStringLiteral("This machine is busy: it is being exported."));
    // A claim is only good for its own machine. Using another's is a programming error, hence
    // logic_error and not a refusal for the user.
    EXPECT_THROW(Engine::createSnapshot(other.claim(), machine.spec, {}, {}), std::logic_error);
    claim.reset();
    EXPECT_THROW(machine.claim(), VMMachineBusy);
}

// Another studio lists the machine too: on a drive in the network, or for another user. QEMU's tool opens a disk as
// QEMU does.
int openElsewhere(const QString& disk) { return QProcess::execute("qemu-io", {"-f", "raw", disk, "-c", "quit"}); }
// Holds a folder's disk open in a separate qemu-io process. The constructor returns only once a
// start is refused, because the process needs a moment to open the disk.
struct GuestElsewhere {
    explicit GuestElsewhere(const QString& folder) {
        const QString disk = folder + "/disk.img";
        process.start("qemu-io", {"-f", "raw", disk, "-c", "sleep 600000"});
        const auto isRefused = [&] {
            return problem([&] { VMMachineClaim::takeForStart(folder); }) == "Another program uses this disk: " + disk;
        };
        EXPECT_TRUE(eventually(isRefused));
    }
    ~GuestElsewhere() {
        process.kill();
        // Waits for the end of the process, so that its hold on the disk is gone when the next
        // step runs.
        process.waitForFinished();
    }
    QProcess process;
};

TEST(MachineClaim, AMachineThatRunsElsewhereIsLeftAlone) {
    const Machine machine;
    {
        const GuestElsewhere guest(machine.spec.bundlePath);
        EXPECT_THROW(machine.claim(), VMMachineBusy);
    }
    const QString burner = Engine::prepareBurnerClone(machine.claim(), machine.spec);
    {
        const GuestElsewhere guest(burner);
        EXPECT_EQ(Engine::sweepOrphanBurnerSessions({machine.spec}), 0);
    }
    const QString disk = burner + u'/' + Machine::unfinished(false); // which is still being copied there
    Machine::write(disk, 0, "disk");
    EXPECT_EQ(Engine::sweepOrphanBurnerSessions({machine.spec}), 0);
    // Only the name changes between the two sweeps. Under the first the session is spared, under
    // the second it is removed.
    ASSERT_TRUE(QFile::rename(disk, burner + u'/' + Machine::unfinished()));
    EXPECT_EQ(Engine::sweepOrphanBurnerSessions({machine.spec}), 1);
}

TEST(MachineClaim, AMachineWhoseDiskIsCompactedHereDoesNotStartElsewhere) {
    const Machine machine;
    const QString disk = machine.spec.diskImagePath();
    QList<int> results;
    // Tries to open the disk at each progress report and keeps the exit codes. Zero would mean
    // that QEMU got in; after the compaction it must.
    const auto tryMeanwhile = [&](qint64, qint64) { results << openElsewhere(disk); };
    Engine::compactSparseRawDisk(machine.claim(Use::compacting), disk, {.progress = tryMeanwhile});
    EXPECT_FALSE(results.isEmpty());
    EXPECT_FALSE(results.contains(0));
    EXPECT_EQ(openElsewhere(disk), 0);
}

TEST(MachineClaim, AStartEndsACompactionAtItsNextChunk) {
    const Machine machine;
    Machine::write(machine.spec.diskImagePath(), 0, QByteArray(64 * Machine::MiB, '\0'));
    Machine::write(machine.spec.diskImagePath(), 64 * Machine::MiB, "after");
    std::optional claim = machine.claim(Use::compacting);
    // Declared before the thread that fills it, so it outlives that thread.
    std::optional<VMMachineClaim> started;
    // This call waits as long as the claim is held, and meanwhile asks its holder to give way. The
    // loop below waits for that request, so the compaction starts with it pending and leaves the
    // 64 MiB of zeros unreclaimed.
    std::jthread start([&] { started = VMMachineClaim::takeForStart(machine.spec.bundlePath); });
    while (!claim->giveWay().stop_requested()) std::this_thread::yield();
    const auto result = Engine::compactSparseRawDisk(*claim, machine.spec.diskImagePath());
    EXPECT_LT(result.reclaimedBytes(), Machine::MiB); // a file system's own blocks come and go
    EXPECT_TRUE(result.endedEarly);
    EXPECT_FALSE(started);
    claim.reset();
    start.join();
    EXPECT_EQ(problem([&] { machine.claim(); }), QStringLiteral("This machine is busy: it is running."));
}

} // namespace

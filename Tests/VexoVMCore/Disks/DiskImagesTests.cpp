#include "Tests/VexoVMCore/Disks/Machine.h"
#include <csignal>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

namespace {

constexpr qint64 GiB = 1ll << 30;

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
        std::signal(SIGXFSZ, SIG_IGN);
        const rlimit small{limit, before.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
    }
    ~SmallDisk() { ::setrlimit(RLIMIT_FSIZE, &before); }
    rlimit before;
};

TEST(DiskImages, AreHolesOfTheWantedSize) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("new/disk.img"));
    for (qint64 size : {0, -1, 4097})
        EXPECT_EQ(problem([&] { Engine::createSparseRawDisk(path, size); }),
                  QStringLiteral("Invalid virtual disk size: %1 GB.").arg(size));
    EXPECT_FALSE(QFileInfo::exists(path));
    for (qint64 size : {4096, 1}) {
        Engine::createSparseRawDisk(path, size);
        EXPECT_EQ(Engine::logicalFileSizeBytes(path), size * GiB);
        EXPECT_LT(Engine::actualAllocatedBytes(path), 65536);
    }
    EXPECT_EQ(QFile::permissions(path) & 0x77, 0);
}

TEST(DiskImages, OnlyGrow) {
    const Machine machine;
    const QString disk = machine.spec.diskImagePath();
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
    EXPECT_EQ(Machine::read(copy, 3000 * Machine::MiB - 1, 3), QByteArray("\0zz", 3));
    EXPECT_GE(total, 2 * Machine::MiB);
    EXPECT_EQ(done, total);
}

TEST(DiskImages, ACopyThatFailsOrIsStoppedLeavesEverythingAsItWas) {
    const Machine machine;
    const QString copy = machine.folder.filePath(QStringLiteral("copy.img"));
    Machine::write(copy, 0, "old");
    const auto before = Machine::contents(machine.folder.path());
    {
        const SmallDisk small(Machine::MiB);
        EXPECT_THROW(Engine::cloneFileAPFS(machine.spec.diskImagePath(), copy), VMDiskError);
        EXPECT_THROW(VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("x"), machine.root()),
                     VMDiskError);
        EXPECT_THROW(Engine::createSnapshot(machine.claim(), machine.spec, {}, {}), VMDiskError);
        EXPECT_THROW(Engine::prepareBurnerClone(machine.claim(), machine.spec), VMDiskError);
    }
    std::stop_source stop;
    const VMDiskWork work{stop.get_token(), [&](qint64, qint64) { stop.request_stop(); }};
    EXPECT_THROW(
        VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("x"), machine.root(), work),
        VMDiskWorkStopped);
    auto after = Machine::contents(machine.folder.path());
    for (const char* folder : {"Snapshots", "BurnerSessions"}) // may stay, but empty
        after.remove(QStringLiteral("VMs/") + QFileInfo(machine.spec.bundlePath).fileName() + u'/' +
                     QLatin1StringView(folder));
    EXPECT_EQ(after, before);
}

TEST(DiskImages, AKillInTheMiddleOfACloneLeavesNothingAfterTheNextLaunch) {
    const Machine machine;
    const auto before = Machine::contents(machine.folder.path());
    const pid_t child = ::fork();
    if (child == 0) {
        const VMDiskWork work{.progress = [](qint64, qint64) { ::raise(SIGKILL); }};
        VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("x"), machine.root(), work);
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    EXPECT_LE(Machine::contents(machine.folder.path()).size(), before.size() + 1); // a folder that holds nothing
    Engine::sweepUnfinishedBundles(machine.root(), {machine.spec});
    EXPECT_EQ(Machine::contents(machine.folder.path()), before);
}

TEST(DiskImages, WhatTheInventoryNeverNamedIsGoneAfterTheNextLaunch) {
    const Machine machine;
    const QString left = machine.root() + QStringLiteral("/left-123456.vexovm");
    const auto anotherProcess = [](const QString& bundle) {
        Machine::write(bundle + QStringLiteral("/disk.img"), 0, "disk");
        Machine::write(bundle + QStringLiteral("/.unrecorded"), 0, "1");
    };
    anotherProcess(left);
    anotherProcess(machine.spec.bundlePath);
    const auto clone =
        VMManagerService::cloneMachine(machine.claim(), machine.spec, QStringLiteral("new"), machine.root());
    Engine::sweepUnfinishedBundles(machine.root(), {machine.spec});
    EXPECT_FALSE(QFileInfo::exists(left));
    EXPECT_TRUE(QFileInfo::exists(machine.spec.diskImagePath()));
    EXPECT_FALSE(QFileInfo::exists(machine.spec.bundlePath + QStringLiteral("/.unrecorded")));
    EXPECT_TRUE(QFileInfo::exists(clone.diskImagePath())) << "this process is still at it";
}

TEST(MachineClaim, HasOneHolderWhomOthersAreTold) {
    const Machine machine, other;
    std::optional claim = machine.claim(Use::exporting);
    const std::optional copy = claim;
    EXPECT_EQ(problem([&] { machine.claim(); }), QStringLiteral("This machine is busy: it is being exported."));
    EXPECT_EQ(problem([&] { VMMachineClaim::takeForStart(machine.spec.bundlePath + u'/'); }),
              QStringLiteral("This machine is busy: it is being exported."));
    EXPECT_THROW(Engine::createSnapshot(other.claim(), machine.spec, {}, {}), std::logic_error);
    claim.reset();
    EXPECT_THROW(machine.claim(), VMMachineBusy);
}

TEST(MachineClaim, AStartEndsACompactionAtItsNextChunk) {
    const Machine machine;
    Machine::write(machine.spec.diskImagePath(), 0, QByteArray(64 * Machine::MiB, '\0'));
    Machine::write(machine.spec.diskImagePath(), 64 * Machine::MiB, "after");
    std::optional claim = machine.claim(Use::compacting);
    std::optional<VMMachineClaim> started;
    std::jthread start([&] { started = VMMachineClaim::takeForStart(machine.spec.bundlePath); });
    while (!claim->giveWay().stop_requested()) std::this_thread::yield();
    const auto result = Engine::compactSparseRawDisk(*claim, machine.spec.diskImagePath());
    EXPECT_EQ(result.reclaimedBytes(), 0);
    EXPECT_FALSE(started);
    claim.reset();
    start.join();
    EXPECT_EQ(problem([&] { machine.claim(); }), QStringLiteral("This machine is busy: it is running."));
}

} // namespace

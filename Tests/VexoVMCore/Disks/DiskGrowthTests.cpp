/*
 * Tests how a disk image gives unused room back to the host and when a disk may grow. The
 * compaction test measures allocated bytes and requires the contents to stay equal. The growth
 * tests put figures to evaluateAutoExpand, then let autoExpandDiskIfNeeded judge a real image.
 */
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/Compaction.h"
#include "VexoVMCore/Disks/DiskGrowth.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include <fcntl.h>

namespace {

TEST(Compaction, GivesBackWhatReadsAsZerosAndNothingElse) {
    const Machine machine;
    const QString disk = machine.spec.diskImagePath();
    // Zeros first, then text into their middle, so only the room around the text has to stay:
    // these 8 MiB and the 16 MiB below make 24.
    Machine::write(disk, 100 * Machine::MiB, QByteArray(8 * Machine::MiB, '\0'));
    Machine::write(disk, 102 * Machine::MiB, "in the middle");
    QFile file(disk);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    ASSERT_EQ(::fallocate(file.handle(), 0, 200 * Machine::MiB, 16 * Machine::MiB), 0); // never written, yet allocated
    const auto before = Machine::contents(machine.spec.bundlePath);
    const auto result = Engine::compactSparseRawDisk(machine.claim(Use::compacting), disk);
    EXPECT_EQ(result.logicalBytes, 4 * GiB);
    EXPECT_GE(result.reclaimedBytes(), 22 * Machine::MiB); // 23, less what the file system needs to list the holes
    EXPECT_LT(result.afterAllocatedBytes, 4 * Machine::MiB);
    EXPECT_EQ(Machine::contents(machine.spec.bundlePath), before);
    EXPECT_LT(Engine::compactSparseRawDisk(machine.claim(Use::compacting), disk).reclaimedBytes(), Machine::MiB);
}

TEST(Growth, NeedsAFullDiskRoomOnTheHostAndConsent) {
    using Question = Engine::AutoExpandDiskQuestion;
    const Question full{
        .currentSizeGB = 64, .maxAutoExpandDiskGB = 80, .allocatedBytes = 60 * GiB, .hostFreeBytes = 100 * GiB};
    // Applies a change to the full disk's question and returns the size aimed at, which equals the
    // current one where the disk mustn't grow.
    const auto target = [&](auto change) {
        Question question = full;
        change(question);
        const auto decision = Engine::evaluateAutoExpand(question);
        EXPECT_EQ(decision.shouldExpand, decision.targetSizeGB > decision.currentSizeGB);
        return decision.targetSizeGB;
    };
    EXPECT_DOUBLE_EQ(Engine::evaluateAutoExpand(full).usedFraction, 0.9375);
    // The step is 32 unless set, as the growth from 2 to 34 below shows; 64 + 32 = 96 is cut to
    // the maximum of 80.
    EXPECT_EQ(target([](Question&) {}), 80);
    // Grows by 8 and not by 5, which would give 69.
    EXPECT_EQ(target([](Question& q) { q.stepGB = 5; }), 72);
    EXPECT_EQ(target([](Question& q) { q.hostFreeBytes = 16 * GiB - 1; }), 64);
    EXPECT_EQ(target([](Question& q) { q.autoExpandEnabled = false; }), 64);
    // 50 of 64 is 78%, which isn't full yet.
    EXPECT_EQ(target([](Question& q) { q.allocatedBytes = 50 * GiB; }), 64);
    EXPECT_EQ(target([](Question& q) { q.maxAutoExpandDiskGB = 64; }), 64);
    EXPECT_EQ(target([](Question& q) { q.currentSizeGB = 2, q.allocatedBytes = 2 * GiB; }), 34);
}

// rsync, scp, tar and a stick with exFAT write holes as zeros.
TEST(Growth, ACopyWithoutHolesIsNotFull) {
    const Machine machine;
    const QString disk = machine.spec.diskImagePath();
    QFile file(disk);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    // Allocates all 4 GiB without changing what a read returns, so by allocation alone the disk
    // would count as 100% full.
    if (::fallocate(file.handle(), 0, 0, 4 * GiB) != 0) GTEST_SKIP() << "This disk takes 4 GB.";
    ASSERT_GE(Engine::actualAllocatedBytes(disk), 4 * GiB);
    const auto growth = Engine::autoExpandDiskIfNeeded(machine.claim(Use::running), machine.spec, 100 * GiB);
    EXPECT_FALSE(growth.shouldExpand);
    EXPECT_EQ(Engine::logicalFileSizeBytes(disk), 4 * GiB);
}

} // namespace

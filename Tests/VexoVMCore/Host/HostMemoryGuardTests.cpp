/*
 * Shows one guard a series of memory readings and checks its answer to each. The guard remembers,
 * so a row's answer rests on the rows before it: 140 MiB brings a pause, 139 right after it only
 * reclaimMore.
 */
#include "VexoVMCore/Host/HostMemoryGuard.h"
#include <gtest/gtest.h>

using Step = HostMemoryGuard::Step;

constexpr quint64 MiB = 1 << 20;

static Platform::HostMemory memory(quint64 available, quint64 swapOnDisk = 0) {
    return {.total = 3700 * MiB, .available = available * MiB, .swapFreeOnDisk = swapOnDisk * MiB};
}

TEST(HostMemoryGuard, ActsBeforeTheKernelDoes) {
    HostMemoryGuard guard;
    const std::pair<Platform::HostMemory, Step> looks[] = {
        {memory(1000), Step::none},
        {memory(400), Step::reclaim},
        {memory(310), Step::reclaim}, // still
        {memory(290), Step::reclaimMore},
        {memory(140), Step::pause},
        {memory(139), Step::reclaimMore}, // it was the one that grew
        {memory(100), Step::pause},       // it wasn't
        {memory(90), Step::reclaimMore},
        {memory(70), Step::pause},
        {memory(70), Step::pause}, // it was resumed, and nothing is free yet
        {memory(350), Step::reclaim},
        {memory(140), Step::pause},
        {memory(100, 2000), Step::reclaim}, // on a disk there is room for more
        {{}, Step::none},
    };
    for (const auto& [memory, step] : looks) {
        // isShort has to be asked first: next moves the guard on, and the same reading could then
        // get another answer.
        EXPECT_EQ(guard.isShort(memory), step == Step::pause) << memory.available / MiB;
        EXPECT_EQ(guard.next(memory), step) << memory.available / MiB;
    }
    // The wait shrinks as free memory does: over a second at 3000 MiB, at most 100 ms at 300.
    EXPECT_GT(HostMemoryGuard::untilNextLook(memory(3000)), std::chrono::seconds(1));
    EXPECT_LE(HostMemoryGuard::untilNextLook(memory(300)), std::chrono::milliseconds(100));
}

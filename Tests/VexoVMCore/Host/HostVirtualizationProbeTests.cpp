/*
 * Checks what the probe reads of a host, first from made-up /sys files below a FakeHost's root,
 * where the exact answer is known, then from the computer the test runs on, where mostly relations
 * between the numbers can be checked.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/FakeHost.h"
#include "VexoVMCore/Host/HostVirtualizationProbe.h"
#include <gtest/gtest.h>

namespace Probe = HostVirtualizationProbe;

TEST(HostProbe, CountsFastAndSlowCoresNotTheirThreads) {
    const FakeHost intel; // two fast cores of two threads each, four slow ones
    intel.write("/sys/devices/cpu_core/cpus", "0-3\n");
    intel.write("/sys/devices/cpu_atom/cpus", "4-7\n");
    // Processors 0-1 and 2-3 share a core each, so 0-3 count as 2 fast cores; 4-7 name only
    // themselves and count as 4.
    for (int i = 0; i < 8; ++i)
        intel.write(QStringLiteral("/sys/devices/system/cpu/cpu%1/topology/thread_siblings_list").arg(i),
                    i < 2   ? "0-1\n"
                    : i < 4 ? "2-3\n"
                            : QByteArray::number(i) + '\n');
    EXPECT_EQ(Probe::coreKinds(intel.root()), (Probe::CoreKinds{2, 4}));

    const FakeHost arm;
    arm.write("/sys/devices/system/cpu/online", "0-3,6\n");
    // With no cpu_core or cpu_atom, capacity decides: 1024 and 800 count as fast, the three of 400
    // as slow.
    for (const auto& [processor, capacity] : {std::pair{0, "400"}, {1, "400"}, {2, "1024"}, {3, "400"}, {6, "800"}})
        arm.write(QStringLiteral("/sys/devices/system/cpu/cpu%1/cpu_capacity").arg(processor), capacity);
    EXPECT_EQ(Probe::coreKinds(arm.root()), (Probe::CoreKinds{2, 3}));

    const FakeHost alike;
    alike.write("/sys/devices/system/cpu/online", "0-7\n");
    // Neither lists of kinds nor capacities: the counts stay at their defaults.
    EXPECT_EQ(Probe::coreKinds(alike.root()), Probe::CoreKinds());
}

TEST(HostProbe, TellsWhatThisHostTells) {
    const auto host = Probe::inspect();
    EXPECT_GE(host.hostCPUCount, host.maxAllowedCPUCount);
    EXPECT_GE(host.hostPhysicalMemoryBytes, host.maxAllowedMemoryBytes);
    EXPECT_GT(host.hostMemoryUsedBytes, quint64(0));
    EXPECT_LT(host.hostMemoryUsedBytes, host.hostPhysicalMemoryBytes);
    EXPECT_GT(host.storageFreeBytes, 0);
    // The first machine makes the storage folder.
    const auto atFirst = Probe::inspect(Platform::Files::home() + "/VexoVMs/new");
    EXPECT_GT(atFirst.storageFreeBytes, 0);
    EXPECT_EQ(atFirst.storageFreesHoles, host.storageFreesHoles);
    EXPECT_EQ(atFirst.storageSharesBlocks, host.storageSharesBlocks);
}

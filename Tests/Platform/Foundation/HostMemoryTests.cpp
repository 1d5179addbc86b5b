/*
 * Writes kernel and udev files below the root of a FakeHost and compares what HostMemory makes of
 * them. The first test covers the current use of memory and swap, the others the installed size,
 * for which better sources are added one after another and must win over the earlier ones.
 */
#include "Platform/Foundation/HostMemory.h"
#include "Tests/Support/FakeHost.h"
#include <gtest/gtest.h>

using Platform::HostMemory;

constexpr quint64 GiB = quint64(1) << 30;

TEST(HostMemory, ReadsTheKernelsFigures) {
    const FakeHost host;
    host.write("/proc/meminfo",
               "MemTotal:       16092112 kB\nMemFree:         1000000 kB\nMemAvailable:    6092112 kB\n"
               "SwapCached:            1 kB\nSwapTotal:       2097148 kB\nSwapFree:        1097148 kB\n"
               "Zswap:             20000 kB\nZswapped:          60000 kB\n");
    const HostMemory memory = HostMemory::sample(host.root());
    // MemTotal less MemAvailable: 16092112 - 6092112 = 10000000 kB. MemFree would give a larger
    // figure.
    EXPECT_EQ(memory.used(), quint64(10000000) * 1024);
    EXPECT_EQ(memory.swapUsed(), quint64(1000000) * 1024);
    EXPECT_EQ(memory.compressed, quint64(20000) * 1024);
    EXPECT_EQ(memory.left(), memory.available); // there is swap, but in memory
    host.write("/proc/swaps", "Filename Type Size Used Priority\n/dev/zram0 partition 1000 200 100\n"
                              "/dev/sda2\tpartition\t5000\t2000\t-2\n");
    // Just the partition on sda2 adds to what is left: 5000 - 2000 = 3000 kB. The 800 kB free on
    // zram0 are themselves in memory.
    EXPECT_EQ(HostMemory::sample(host.root()).left() - memory.available, quint64(3000) * 1024);
    // The first name begins like the second, so a search for the mere prefix would find 7.
    host.write("/proc/vmstat", "oom_kill_not 7\noom_kill 2\n");
    EXPECT_EQ(HostMemory::processesKilled(host.root()), quint64(2));
    EXPECT_EQ(HostMemory::sample("/nowhere").used(), quint64(0));
}

TEST(HostMemory, ASixteenGigabyteComputerHasSixteen) {
    const FakeHost host;
    host.write("/proc/meminfo", "MemTotal:       15892112 kB\n"); // graphics and firmware took the rest
    // 15892112 kB are about 15.2 GiB, which is rounded up to 16.
    EXPECT_EQ(HostMemory::installed(host.root()), 16 * GiB);

    // The kernel writes this number in hexadecimal: 0x8000000 bytes are 128 MiB, and 192 such
    // blocks make 24 GiB.
    host.write("/sys/devices/system/memory/block_size_bytes", "8000000\n");
    for (int i = 0; i < 192; ++i)
        host.write(QStringLiteral("/sys/devices/system/memory/memory%1/state").arg(i), "online\n");
    EXPECT_EQ(HostMemory::installed(host.root()), 24 * GiB);

    host.write("/run/udev/data/+dmi:id",
               "E:MEMORY_ARRAY_LOCATION=System Board Or Motherboard\nE:MEMORY_ARRAY_NUM_DEVICES=2\n"
               "E:MEMORY_DEVICE_0_SIZE=34359738368\nE:MEMORY_DEVICE_1_SIZE=17179869184\n"
               "E:MEMORY_DEVICE_1_TYPE=DDR4\n");
    // 32 GiB and 16 GiB in two devices. This wins over the 24 GiB of the blocks, which are still
    // there.
    EXPECT_EQ(HostMemory::installed(host.root()), 48 * GiB);
}

TEST(HostMemory, AnOddSizeStaysOdd) {
    const FakeHost host;
    host.write("/proc/meminfo", "MemTotal:       2621440 kB\n"); // a virtual host with 2.5 GiB
    EXPECT_EQ(HostMemory::installed(host.root()), GiB * 5 / 2);
}

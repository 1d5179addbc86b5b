/*
 * Checks the advice on a machine's settings and the warnings about a full disk. host and machine
 * build the two inputs of an audit, and the tests then change the single fields they are about. An
 * audit gives a score, the best sizes and a list of advice; optimizedSpec turns the same inputs
 * into a better machine, which is audited again to show that the advice was followed.
 */
#include "VexoVMCore/Host/HostStorageHealth.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <gtest/gtest.h>

namespace {

// fast = 0 stands for a host that doesn't tell its kinds of core apart, so both counts are then 0.
HostVirtualizationCapabilities host(qint64 processors, qint64 fast, qint64 memoryGB) {
    return {.isAppleSilicon = true,
            .hostCPUCount = processors,
            .performanceCoreCount = fast,
            .efficiencyCoreCount = fast > 0 ? processors - fast : 0,
            .hostPhysicalMemoryBytes = quint64(memoryGB) << 30,
            .maxAllowedCPUCount = processors,
            .hasVirtualizationEntitlement = true};
}

VMMachineSpec machine(qint64 processors, qint64 memoryGB) {
    VMMachineSpec machine;
    machine.guestOS = VMGuestOS::linux;
    machine.cpuCount = processors;
    machine.memoryGB = memoryGB;
    return machine;
}

QStringList ids(const VMPerformanceAudit& audit) {
    QStringList ids;
    for (const auto& recommendation : audit.recommendations) ids += recommendation.id;
    return ids;
}

TEST(PerformanceAdvisor, SizesAMachineByItsHost) {
    // Advice costs points: pcore-cap 15, min-2cpu 10, ram-headroom 18. Being below the best size
    // is not in itself a fault: 2 processors where 4 are best still score 100, and a single one is
    // accepted where the host has no more.
    const struct {
        HostVirtualizationCapabilities host;
        VMMachineSpec machine;
        int score;
        qint64 processors, memoryGB;
        QStringList advice;
    } cases[] = {
        {host(10, 8, 16), machine(12, 4), 85, 8, 4, {"pcore-cap"}},
        {host(10, 0, 16), machine(9, 4), 85, 8, 4, {"pcore-cap"}},
        {host(8, 6, 16), machine(1, 1), 90, 4, 4, {"min-2cpu"}},
        {host(8, 6, 16), machine(2, 8), 100, 4, 8, {}},
        {host(8, 6, 16), machine(4, 14), 82, 4, 12, {"ram-headroom"}},
        {host(1, 0, 2), machine(1, 1), 100, 1, 2, {}},
    };
    for (const auto& test : cases) {
        const auto audit = VMPerformanceAdvisor::audit(test.machine, test.host);
        EXPECT_EQ(audit.score, test.score);
        EXPECT_EQ(audit.optimalCPUCount, test.processors);
        EXPECT_EQ(audit.optimalMemoryGB, test.memoryGB);
        EXPECT_EQ(ids(audit), test.advice) << test.advice.join(' ').toStdString();
    }
}

TEST(PerformanceAdvisor, FindsEverythingAtOnceAndMendsIt) {
    VMMachineSpec bad = machine(12, 14);
    bad.storageBus = VMStorageBusType::nvme;
    bad.diskIOProfile = VMDiskIOProfile::safe;
    bad.enableRosettaCaching = false;
    auto here = host(10, 8, 16);
    EXPECT_FALSE(ids(VMPerformanceAdvisor::audit(bad, here)).contains("rosetta-aot"));
    here.rosettaLinuxAvailable = true;
    const auto audit = VMPerformanceAdvisor::audit(bad, here);
    // 100 less 15 for processors and 18 for memory leaves 67; the bus, the cache and the
    // translation take the other 36.
    EXPECT_EQ(audit.score, 31);
    EXPECT_EQ(ids(audit), (QStringList{"pcore-cap", "ram-headroom", "virtio-linux-bus", "disk-cache", "rosetta-aot"}));
    EXPECT_EQ(audit.recommendations[0].title, "Cap vCPU to 8 P-Cores (prevents slow E-Core spinlock stalls)");
    // Without known fast cores two are left to the host: 6 of 8 here, 8 of 10 in the test above.
    EXPECT_EQ(VMPerformanceAdvisor::audit(machine(8, 2), host(8, 0, 16)).recommendations[0].title,
              "Cap vCPU to 6 cores (prevents spinlock stalls)");
    EXPECT_EQ(VMPerformanceAdvisor::audit(VMPerformanceAdvisor::optimizedSpec(bad, here), here).score, 100);

    bad.architecture = VMArchitecture::x86_64QEMU; // there neither the bus nor the translation matters
    here.isAppleSilicon = false;
    EXPECT_EQ(ids(VMPerformanceAdvisor::audit(bad, here)), (QStringList{"pcore-cap", "ram-headroom", "disk-cache"}));
    const VMMachineSpec better = VMPerformanceAdvisor::optimizedSpec(bad, here);
    // The bus is left as it was, yet Rosetta caching is turned on though nothing advised it.
    EXPECT_EQ(better.storageBus, VMStorageBusType::nvme);
    EXPECT_TRUE(better.enableRosettaCaching);
    bad.bootMode = VMBootMode::legacyBIOS;
    // A BIOS machine is held to mostLegacyProcessors, even on a host with 32.
    EXPECT_EQ(VMPerformanceAdvisor::optimizedSpec(bad, host(32, 0, 16)).cpuCount, mostLegacyProcessors);
}

TEST(PerformanceAdvisor, KnowsAnEmulatedProcessorAndThatNoSettingMendsIt) {
    // The :: reaches the function, which the variable of the same name hides.
    VMMachineSpec machine = ::machine(4, 4);
    machine.diskIOProfile = VMDiskIOProfile::safe;
    auto here = host(8, 0, 16);
    // The plus turns each lambda into a plain function pointer, since a braced list needs one
    // type.
    for (const auto change : {+[](HostVirtualizationCapabilities& host) { host.hasVirtualizationEntitlement = false; },
                              +[](HostVirtualizationCapabilities& host) { host.isAppleSilicon = false; }}) {
        auto slow = here;
        change(slow);
        const auto audit = VMPerformanceAdvisor::audit(machine, slow);
        EXPECT_EQ(audit.recommendations.value(0).id, "emulated-cpu");
        // optimizations leaves out emulated-cpu, the one entry no setting can mend; optimizedScore
        // is what the mended machine then really gets, still under 100.
        EXPECT_EQ(audit.optimizations(), audit.recommendations.size() - 1);
        EXPECT_LT(audit.score, audit.optimizedScore);
        const auto best = VMPerformanceAdvisor::audit(VMPerformanceAdvisor::optimizedSpec(machine, slow), slow);
        EXPECT_EQ(best.score, audit.optimizedScore);
        EXPECT_LT(best.score, 100);
    }
    EXPECT_EQ(VMPerformanceAdvisor::audit(machine, here).optimizedScore, 100);
}

TEST(StorageHealth, WarnsBeforeTheDiskIsFull) {
    using Level = HostStorageHealth::Level;
    constexpr qint64 GiB = qint64(1) << 30;
    // 0 bytes count as healthy and warn of nothing, while 1 is critical. Critical ends just below
    // 8 GiB and low just below 16; low warns only before an installer.
    const struct {
        qint64 free;
        Level level;
        bool warns, warnsInstaller;
    } cases[] = {{0, Level::healthy, false, false},          {1, Level::critical, true, true},
                 {8 * GiB - 1, Level::critical, true, true}, {8 * GiB, Level::low, false, true},
                 {16 * GiB - 1, Level::low, false, true},    {16 * GiB, Level::healthy, false, false}};
    for (const auto& test : cases) {
        EXPECT_EQ(HostStorageHealth::evaluate(test.free).level, test.level) << test.free;
        EXPECT_EQ(HostStorageHealth::shouldWarnBeforeBoot(test.free, false), test.warns) << test.free;
        EXPECT_EQ(HostStorageHealth::shouldWarnBeforeBoot(test.free, true), test.warnsInstaller) << test.free;
    }
}

} // namespace

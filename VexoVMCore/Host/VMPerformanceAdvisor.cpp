/*
 * Compares a machine's settings with its host and says what would make it faster. The audit takes
 * points off the score for each finding and works out the best processor count and memory; the
 * optimized spec runs that audit and applies its two figures. The storage bus, disk profile and
 * Rosetta cache are set there by conditions of their own, so a changed rule for these has to be
 * changed in both methods.
 */
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// How many processors the machine should have at most: the fast cores where the host tells them
// apart, else its recommended maximum, and no more than this machine may have on this host. At
// least 1, so the advice can't drop to zero.
static qint64 performanceCoreBudget(const HostVirtualizationCapabilities& host, const VMMachineSpec& machine) {
    const qint64 cores = host.performanceCoreCount > 0 ? host.performanceCoreCount : host.recommendedMaxCPUCount();
    return qMax<qint64>(1, qMin(cores, VMHostFit::maxCPUCount(machine, host)));
}

VMPerformanceAudit VMPerformanceAdvisor::audit(const VMMachineSpec& machine,
                                               const HostVirtualizationCapabilities& host) {
    const qint64 cores = performanceCoreBudget(host, machine), memoryGB = host.recommendedMaxMemoryGB();
    const bool native = machine.architecture == VMArchitecture::arm64Native;
    const bool linux = machine.guestOS == VMGuestOS::linux, windows = machine.guestOS == VMGuestOS::windows;
    const bool nvme = machine.storageBus == VMStorageBusType::nvme;

    VMPerformanceAudit audit;
    // Points and advice go together, so the score can't fall without a reason in the list.
    const auto advise = [&](int points, const VMPerformanceRecommendation& recommendation) {
        audit.score -= points;
        audit.recommendations += recommendation;
    };
    if (!host.runsNatively(machine.architecture)) {
        constexpr int points = 30;
        advise(points, {QStringLiteral("emulated-cpu"),
                        vexoText("Its processor is emulated, many times slower than this computer's own",
                                 "İşlemcisi emüle edilir, bu bilgisayarınkinden kat kat yavaştır"),
                        QStringLiteral("+10× CPU"), false});
        // Emulation lowers the reachable score too. The other findings leave it alone, since
        // settings can mend them.
        audit.optimizedScore -= points; // only another machine, or another host, would do
    }
    // At most one of these three applies. With a budget of 8, a machine with 12 processors loses
    // 15 points; both wordings share one identifier, and the host's slow cores decide between
    // them. The advice to add processors needs a budget of at least 2, or it couldn't be followed.
    if (machine.cpuCount > cores && host.efficiencyCoreCount < 1)
        advise(15, {QStringLiteral("pcore-cap"),
                    vexoText("Cap vCPU to {0} cores (prevents spinlock stalls)",
                             "vCPU sayısını {0} çekirdek ile sınırla (takılmaları önler)", {cores}),
                    QStringLiteral("+Low Latency")});
    else if (machine.cpuCount > cores)
        advise(15, {QStringLiteral("pcore-cap"),
                    vexoText("Cap vCPU to {0} P-Cores (prevents slow E-Core spinlock stalls)",
                             "vCPU sayısını {0} P-Core ile sınırla (E-Core takılmalarını önler)", {cores}),
                    QStringLiteral("+Low Latency")});
    else if (machine.cpuCount <= 1 && cores >= 2)
        advise(10, {QStringLiteral("min-2cpu"),
                    vexoText("Allocate at least 2–4 vCPUs for smooth multitasking",
                             "Akıcı çoklu görev için en az 2–4 vCPU ayır"),
                    QStringLiteral("+2× CPU")});
    if (machine.memoryGB > memoryGB)
        advise(18, {QStringLiteral("ram-headroom"),
                    vexoText("Reduce VM RAM to ≤{0} GB to prevent host SSD swap thrashing",
                             "Ana makinede SSD swap şişmesini önlemek için VM RAM'i ≤{0} GB yap", {memoryGB}),
                    QStringLiteral("Zero Swap")});
    // The two bus findings exclude each other, since each asks for a different guest system. An
    // emulated machine gets neither.
    if (native && linux && nvme)
        advise(14, {QStringLiteral("virtio-linux-bus"),
                    vexoText("Switch Linux storage bus to VirtIO Block", "Linux disk denetleyiciyi VirtIO Block yap"),
                    QStringLiteral("Stability")});
    if (native && windows && !nvme)
        advise(14, {QStringLiteral("nvme-bus"),
                    vexoText("Switch Windows storage bus to NVMe Express 1.1b (inbox driver + higher 4K IOPS)",
                             "Windows disk denetleyiciyi NVMe Express 1.1b yap (yerleşik sürücü + yüksek 4K "
                             "IOPS)"),
                    QStringLiteral("+IOPS")});
    if (machine.diskIOProfile == VMDiskIOProfile::safe)
        advise(12, {QStringLiteral("disk-cache"),
                    vexoText("Enable Balanced Disk I/O (Host Cache + Fsync) for 2×–3× faster installs & builds",
                             "2×–3× hızlı kurulum ve derleme için Dengeli Disk I/O önbelleğini aç"),
                    QStringLiteral("+2× Disk")});
    // Advised only where Rosetta is available on the host and already enabled in the machine.
    if (native && linux && host.rosettaLinuxAvailable && machine.enableRosettaForLinux && !machine.enableRosettaCaching)
        advise(10, {QStringLiteral("rosetta-aot"),
                    vexoText("Enable Rosetta 2 AOT Translation Cache (2×–4× faster x86_64 binaries)",
                             "Rosetta 2 AOT Çeviri Önbelleğini aç (x86_64 ikililerde 2×–4× hız)"),
                    QStringLiteral("+3× x86")});

    // Aims for at least 4, but the budget has the last word: with a budget of 8, 2 becomes 4, 6
    // stays and 12 becomes 8; with a budget of 2, all three become 2. So 2 or 3 may be raised
    // without a recommendation in the list.
    audit.optimalCPUCount = qMin(cores, qMax<qint64>(machine.cpuCount, 4));
    // Raised to the guest system's default if below it, then cut to what the host can spare, even
    // if that is less than the default.
    audit.optimalMemoryGB = qMin(memoryGB, qMax(machine.memoryGB, facts(machine.guestOS).defaultMemoryGB));
    return audit;
}

VMMachineSpec VMPerformanceAdvisor::optimizedSpec(VMMachineSpec machine, const HostVirtualizationCapabilities& host) {
    // Runs on the machine as it came, before any field changes. The spec is a copy, so the
    // caller's machine stays as it is.
    const VMPerformanceAudit advice = audit(machine, host);
    machine.cpuCount = advice.optimalCPUCount;
    machine.memoryGB = advice.optimalMemoryGB;
    const bool linux = machine.guestOS == VMGuestOS::linux;
    // Other architectures keep their bus, as do guests that are neither Linux nor Windows.
    if (machine.architecture == VMArchitecture::arm64Native) {
        if (linux) machine.storageBus = VMStorageBusType::virtioBlock;
        if (machine.guestOS == VMGuestOS::windows) machine.storageBus = VMStorageBusType::nvme;
    }
    // Only the safe profile is replaced; any other choice stays.
    if (machine.diskIOProfile == VMDiskIOProfile::safe) machine.diskIOProfile = VMDiskIOProfile::balanced;
    // Adds the cache where Rosetta is already on, but doesn't turn on Rosetta itself.
    if (linux && machine.enableRosettaForLinux) machine.enableRosettaCaching = true;
    return machine;
}

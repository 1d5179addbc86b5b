/*
 * Gathers what the host offers to virtual machines by asking the kernel, the file system and the
 * installed programs. A full inspection takes the core kinds and the live figures first, then
 * tries the storage folder and derives the limits for processors and memory from what it found.
 * The live figures can also be sampled alone, which skips the search for programs and the trial
 * files. The storage helpers climb to a folder that exists, so they answer before the first
 * machine has made its own.
 */
#include "VexoVMCore/Host/HostVirtualizationProbe.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/HostMemory.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include <QDir>
#include <QSet>
#include <algorithm>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace HostVirtualizationProbe {

namespace {

// The folder itself, or the nearest above it: the storage folder is made by the first machine.
QString existing(QString folder) {
    while (!OwnFiles::exists(folder) && folder != QFileInfo(folder).path()) folder = QFileInfo(folder).path();
    // The climb ends at the latest where a folder is its own parent, as / is.
    return folder;
}

// Counts the blocks open to ordinary users, which leaves out what the file system keeps for root.
// 0 also stands for a failure, and HostStorageHealth takes it as no figure.
qint64 freeBytes(const QString& folder) {
    // Asked before any other call touches the folder, since a system call on a network drive that
    // is gone can block for long.
    if (!Platform::driveAnswers(folder)) return 0;
    struct statvfs info;
    return ::statvfs(QFile::encodeName(existing(folder)).constData(), &info) == 0
               ? qint64(info.f_bavail) * qint64(info.f_frsize)
               : 0;
}

// What a file system can do depends on how it was made, so it is tried, with files that have no name.
void tryStorage(const QString& folder, HostVirtualizationCapabilities& host) {
    if (!Platform::driveAnswers(folder)) return;
    const Platform::Descriptor from = OwnFiles::open(existing(folder), O_TMPFILE | O_RDWR);
    const Platform::Descriptor to = OwnFiles::open(existing(folder), O_TMPFILE | O_RDWR);
    const QByteArray block(65536, 'x');
    // Both trials need real data: without a written block there is nothing to share or to free,
    // and the two flags keep their earlier values.
    if (::write(from.get(), block.constData(), size_t(block.size())) != block.size()) return;
    // FICLONE makes the second file share the blocks of the first. It works only within one file
    // system, hence two files in the same folder.
    host.storageSharesBlocks = ::ioctl(to.get(), FICLONE, from.get()) == 0;
    // The kernel accepts PUNCH_HOLE only together with KEEP_SIZE.
    host.storageFreesHoles = ::fallocate(from.get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, block.size()) == 0;
}

// Processors as the kernel lists them: "0-7,16".
QList<int> processorList(const QByteArray& text) {
    QList<int> processors;
    for (const QByteArray& part : text.split(',')) {
        // An empty text splits into one empty part, which would otherwise be read as processor 0.
        if (part.isEmpty()) continue;
        // A part without a dash has the same first and last end, so "16" gives just 16, while
        // "0-7" gives eight processors.
        const QByteArrayList ends = part.split('-');
        for (int i = ends.first().toInt(); i <= ends.last().toInt(); ++i) processors += i;
    }
    return processors;
}

} // namespace

CoreKinds coreKinds(const QString& root) {
    // Several processors of the list may be threads of one core.
    const QString folder = root + QStringLiteral("/sys/devices/system/cpu/");
    // Threads of one core have the same list of siblings, so the set holds it once: processors 0
    // and 1 that both read "0-1" count as one core.
    const auto cores = [&](const QList<int>& processors) {
        QSet<QByteArray> siblings;
        for (int i : processors) {
            const QByteArray threads =
                OwnFiles::contents(folder + QStringLiteral("cpu%1/topology/thread_siblings_list").arg(i));
            // Without a list of siblings a processor counts as a core of its own.
            siblings += threads.isEmpty() ? QByteArray::number(i) : threads;
        }
        return qint64(siblings.size());
    };
    // Intel's hybrid processors list their two kinds here.
    QList<int> fast = processorList(OwnFiles::contents(root + QStringLiteral("/sys/devices/cpu_core/cpus")));
    QList<int> slow = processorList(OwnFiles::contents(root + QStringLiteral("/sys/devices/cpu_atom/cpus")));
    // Fast cores alone prove no mix, so that list is dropped before the capacities fill both.
    if (slow.isEmpty()) {
        fast.clear();
        // ARM tells how much each processor achieves.
        QMap<int, int> capacities;
        for (int i : processorList(OwnFiles::contents(folder + QStringLiteral("online"))))
            capacities[i] = OwnFiles::contents(folder + QStringLiteral("cpu%1/cpu_capacity").arg(i)).toInt();
        // Whatever exceeds the least capacity is fast: of 446, 871 and 1024 the first is slow and
        // the other two are fast. Where all are equal, or none can be read and each counts as 0,
        // all end up slow.
        const int least = capacities.isEmpty() ? 0 : std::ranges::min(capacities);
        for (auto it = capacities.begin(); it != capacities.end(); ++it) (*it > least ? fast : slow) += it.key();
    }
    // One kind alone is no distinction, so both counts stay 0.
    if (fast.isEmpty() || slow.isEmpty()) return {};
    return {cores(fast), cores(slow)};
}

quint64 queryHostUsedMemoryBytes() { return Platform::HostMemory::sample().used(); }

LiveHostTelemetry sampleLiveTelemetry(const std::optional<QString>& storageRootPath) {
    return {queryHostUsedMemoryBytes(), freeBytes(storageRootPath.value_or(Platform::Files::home()))};
}

HostVirtualizationCapabilities inspect(const std::optional<QString>& storageRootPath) {
    namespace Limits = Platform::MachineLimits;
    const bool arm = QSysInfo::currentCpuArchitecture() == QStringLiteral("arm64");
    const auto architecture = arm ? Platform::GuestArchitecture::aarch64 : Platform::GuestArchitecture::x86_64;
    // Settled once, so that the free space and the trials below concern the same folder.
    const QString storage = storageRootPath.value_or(Platform::Files::home());
    const CoreKinds cores = coreKinds();
    const LiveHostTelemetry live = sampleLiveTelemetry(storage);

    HostVirtualizationCapabilities host;
    host.isAppleSilicon = arm;
    // sysconf returns -1 when it can't tell; at least one processor is assumed then.
    host.hostCPUCount = qMax(1L, ::sysconf(_SC_NPROCESSORS_ONLN));
    host.performanceCoreCount = cores.performance;
    host.efficiencyCoreCount = cores.efficiency;
    host.hostPhysicalMemoryBytes = Platform::HostMemory::installed();
    host.hostMemoryUsedBytes = live.hostMemoryUsedBytes;
    host.storageFreeBytes = live.storageFreeBytes;
    tryStorage(storage, host);
    host.minAllowedCPUCount = Limits::minimumProcessors;
    // The host's own count and the limit of the virtual machine both apply, so the smaller one
    // wins.
    host.maxAllowedCPUCount = qMin<qint64>(host.hostCPUCount, Limits::maximumProcessors());
    host.minAllowedMemoryBytes = quint64(Limits::minimumMemory);
    host.maxAllowedMemoryBytes = qMin(host.hostPhysicalMemoryBytes, quint64(Limits::maximumMemory()));
    host.rosettaLinuxStatus = QStringLiteral("Not Supported on this Hardware");
    const Platform::Acceleration acceleration = Limits::acceleration(architecture);
    host.supportsNestedVirtualization = Limits::supportsNestedVirtualization(architecture, acceleration);
    // Stands for hardware acceleration that can be used for guests of the host's own architecture.
    host.hasVirtualizationEntitlement = acceleration == Platform::Acceleration::available;
    host.supportsSecureBoot = Platform::Firmware::hasSignatures();
    host.qemuImgPath = VexoBinaryLocator::locate(
        QStringLiteral("qemu-img"), {Platform::Files::home() + QStringLiteral("/Library/Android/sdk/emulator")});
    host.qemuX86Path = QEMUEmulationEngine::locateQEMUX86Binary();
    host.qemuARM64Path = VexoBinaryLocator::locate(QStringLiteral("qemu-system-aarch64"));
    // A symbolic link counts as well, since QFileInfo looks at what it points to.
    const QFileInfo companion(Platform::Files::home() + QStringLiteral("/.local/bin/vexovm"));
    host.hasCompanionCLI = companion.isFile() && companion.isExecutable();
    for (const QString& bridge : Platform::HostBridges::available()) host.bridgedInterfaces += {bridge, bridge};
    host.allowBridges = Platform::QEMUPackages::allowBridges();
    return host;
}

} // namespace HostVirtualizationProbe

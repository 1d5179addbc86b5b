/*
 * Builds one summary of the host's memory from two sources: the kernel's figures and the record
 * that the suite's memory tool publishes. The kernel is sampled on each call. With a recent record
 * the two are merged field by field; without one, the kernel's figures are completed by looking
 * for the tool's disk images that are still mounted.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/HostMemory.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMemoryLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoVirtualMemorySummary.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"
#include <QStorageInfo>

// Compressed memory is the sum of what the memory sample reports and what zram holds. The fields
// not named here keep their defaults.
static VexoVirtualMemorySummary readKernelMemoryAndSwap(const QString& root) {
    const auto memory = Platform::HostMemory::sample(root);
    const auto pressure = Platform::HostMemoryPressure::sample(root);
    return {.physicalTotalBytes = qint64(memory.total),
            .physicalUsedBytes = qint64(memory.used()),
            .compressedBytes = qint64(memory.compressed + pressure.zramBytes),
            .swapTotalBytes = qint64(memory.swapTotal),
            .swapUsedBytes = qint64(memory.swapUsed()),
            .swapEncrypted = pressure.swapEncrypted,
            .pressureLevel = Platform::rawValue(pressure.level)};
}

// The folder in the caches is always searched; a custom one is added when the tool's configuration
// names one that is not blank. An unreadable configuration leaves just the first.
static QStringList poolFolders() {
    const QString own = u'/' + VexoSuiteApp(VexoSuiteApp::vexoMemory).rawValue();
    QStringList folders{Platform::Files::caches() + own + "/Pools"};
    try {
        const auto config =
            Json::parse(Platform::Files::read(Platform::Files::applicationSupport() + own + "/config.json"));
        if (const QString custom = config["customPoolDirectory"].toString().trimmed(); !custom.isEmpty())
            folders << custom;
    } catch (const Platform::Error&) {
        // The memory tool was never set up.
    }
    return folders;
}

// The desktop mounts a volume under its name, in a folder of the user's.
static std::optional<QStorageInfo> mountedVolume(const QString& root, const QString& name) {
    for (const char* media : {"/run/media/", "/media/"}) {
        // The canonical path is empty when nothing has that name, and it resolves links, so that
        // it can be compared with the mount point below.
        const QString path = QFileInfo(root + media + qEnvironmentVariable("USER") + u'/' + name).canonicalFilePath();
        const QStorageInfo volume(path);
        // An ordinary folder of that name belongs to the file system around it, whose root path
        // differs, so a leftover mount folder is not taken for a volume.
        if (!path.isEmpty() && volume.rootPath() == path && volume.bytesTotal() > 0) return volume;
    }
    return {};
}

static void detectMountedMemoryToolSparseDisks(VexoVirtualMemorySummary& summary, const QString& root) {
    QStringList names;
    // An image lends its name to the volume: Work.sparsebundle is looked for as a volume called
    // Work.
    for (const QString& folder : poolFolders())
        for (const QFileInfo& image : QDir(folder).entryInfoList({"*.sparsebundle"}, QDir::AllEntries))
            names << image.completeBaseName();
    // Images of the same name in two folders lead to the same volume, which would otherwise be
    // counted twice.
    names.removeDuplicates();
    for (const QString& name : names)
        if (const auto volume = mountedVolume(root, name)) {
            ++summary.mountedSparseDiskCount;
            summary.sparseDiskVirtualBytes += volume->bytesTotal();
            // Used space stands for the actual size: 10 GB in total with 4 GB available adds 6 GB
            // here and 10 GB to the virtual size.
            summary.sparseDiskActualBytes += std::max<qint64>(volume->bytesTotal() - volume->bytesAvailable(), 0);
            summary.sparseDiskNames << name;
        }
}

VexoVirtualMemorySummary VexoSuiteTelemetryBus::readVirtualMemorySummary(const QDateTime& now, const QString& root) {
    VexoVirtualMemorySummary kernel = readKernelMemoryAndSwap(root);
    // A record older than 18 seconds counts as no record, so a tool that has ended soon stops
    // being reported as running.
    const auto tool = readMemoryStatus(now, 18);
    if (!tool) {
        detectMountedMemoryToolSparseDisks(kernel, root);
        return kernel;
    }
    // Zero from the tool means that it gave no figure, so the kernel's is used.
    const auto either = [](qint64 told, qint64 measured) { return told > 0 ? told : measured; };
    // For swap the larger figure wins: 4 GB told and 6 GB measured give 6 GB. Encryption,
    // pressure, pools, disks and frozen programs come from the tool alone, so the mounted images
    // are not searched for again.
    return {.physicalTotalBytes = either(tool->physicalTotalBytes, kernel.physicalTotalBytes),
            .physicalUsedBytes = either(tool->physicalUsedBytes, kernel.physicalUsedBytes),
            .compressedBytes = either(tool->compressedBytes, kernel.compressedBytes),
            .swapTotalBytes = std::max(tool->swapTotalBytes, kernel.swapTotalBytes),
            .swapUsedBytes = std::max(tool->swapUsedBytes, kernel.swapUsedBytes),
            .swapFileCount = tool->swapFileCount,
            .swapEncrypted = tool->swapEncrypted,
            .pressureLevel = tool->pressureLevel,
            .isMemoryToolRunning = true,
            .activeDiskPoolCount = tool->activeDiskPoolCount,
            .diskPoolVirtualBytes = tool->diskPoolVirtualBytes,
            .diskPoolActualDiskBytes = tool->diskPoolActualDiskBytes,
            .diskPoolNames = tool->diskPoolNames,
            .mountedSparseDiskCount = tool->mountedSparseDiskCount,
            .sparseDiskVirtualBytes = tool->sparseDiskVirtualBytes,
            .sparseDiskActualBytes = tool->sparseDiskActualBytes,
            .sparseDiskNames = tool->sparseDiskNames,
            .mountedRAMDiskCount = tool->mountedRAMDiskCount,
            .ramDiskTotalBytes = tool->ramDiskTotalBytes,
            .ramDiskNames = tool->ramDiskNames,
            .frozenAppCount = tool->frozenAppCount,
            .frozenPIDs = tool->frozenPIDs,
            .reclaimedFromFrozenBytes = tool->reclaimedFromFrozenBytes};
}

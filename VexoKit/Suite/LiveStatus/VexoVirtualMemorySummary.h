#pragma once
#include <QStringList>

// One picture of the host's memory: the kernel's figures, and what the suite's memory tool adds to them.
struct VexoVirtualMemorySummary {
    qint64 physicalTotalBytes = 0, physicalUsedBytes = 0, compressedBytes = 0;
    qint64 swapTotalBytes = 0, swapUsedBytes = 0, swapFileCount = 0;
    bool swapEncrypted = false;
    QString pressureLevel = QStringLiteral("normal"); // or "warning", "critical"
    bool isMemoryToolRunning = false;
    qint64 activeDiskPoolCount = 0, diskPoolVirtualBytes = 0, diskPoolActualDiskBytes = 0;
    QStringList diskPoolNames = {};
    qint64 mountedSparseDiskCount = 0, sparseDiskVirtualBytes = 0, sparseDiskActualBytes = 0;
    QStringList sparseDiskNames = {};
    qint64 mountedRAMDiskCount = 0, ramDiskTotalBytes = 0;
    QStringList ramDiskNames = {};
    qint64 frozenAppCount = 0;
    QList<qint32> frozenPIDs = {};
    qint64 reclaimedFromFrozenBytes = 0;
    bool operator==(const VexoVirtualMemorySummary&) const = default;

    bool isMemoryToolVirtualExpansionActive() const;
    bool isAnyVirtualMemoryActive() const { return isMemoryToolVirtualExpansionActive() || swapUsedBytes > 0; }
    bool isSwapActive() const { return swapUsedBytes > 0 || swapTotalBytes > 0; }

    double physicalUsedPercent() const; // 0 to 100
    double swapUsedPercent() const;
    double virtualUsedPercent() const;

    qint64 totalMemoryToolVirtualCapacityBytes() const;
    qint64 totalVirtualAllocatedBytes() const;
    qint64 totalVirtualUsedBytes() const; // a RAM disk counts as fully used
    qint64 totalEffectiveMemoryCapacityBytes() const;
    qint64 totalEffectiveUsedBytes() const;

    QString virtualSpaceUsageText() const;   // 3.00 GB / 12.00 GB
    QString compactVirtualUsedToken() const; // 5.5G
    QString compactBadgeText() const;        // Pool 8.00 GB + Swap 1.20 GB
};

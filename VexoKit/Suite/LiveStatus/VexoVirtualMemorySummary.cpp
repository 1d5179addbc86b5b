#include "VexoKit/Suite/LiveStatus/VexoVirtualMemorySummary.h"
#include "Platform/Foundation/Saturating.h"
#include "VexoKit/Host/VexoByteFormatter.h"

using Platform::saturatingSum;
using Summary = VexoVirtualMemorySummary;

static double percentOf(qint64 used, qint64 total) {
    return total > 0 ? std::clamp(double(used) / double(total) * 100, 0.0, 100.0) : 0;
}

bool Summary::isMemoryToolVirtualExpansionActive() const {
    return activeDiskPoolCount > 0 || mountedSparseDiskCount > 0 || mountedRAMDiskCount > 0;
}

double Summary::physicalUsedPercent() const { return percentOf(physicalUsedBytes, physicalTotalBytes); }
double Summary::swapUsedPercent() const { return percentOf(swapUsedBytes, swapTotalBytes); }
double Summary::virtualUsedPercent() const { return percentOf(totalVirtualUsedBytes(), totalVirtualAllocatedBytes()); }

qint64 Summary::totalMemoryToolVirtualCapacityBytes() const {
    return saturatingSum({diskPoolVirtualBytes, sparseDiskVirtualBytes, ramDiskTotalBytes});
}
qint64 Summary::totalVirtualAllocatedBytes() const {
    return saturatingSum({totalMemoryToolVirtualCapacityBytes(), std::max(swapTotalBytes, swapUsedBytes)});
}
qint64 Summary::totalVirtualUsedBytes() const {
    return saturatingSum({swapUsedBytes, diskPoolActualDiskBytes, sparseDiskActualBytes, ramDiskTotalBytes});
}
qint64 Summary::totalEffectiveMemoryCapacityBytes() const {
    return saturatingSum({physicalTotalBytes, totalVirtualAllocatedBytes()});
}
qint64 Summary::totalEffectiveUsedBytes() const { return saturatingSum({physicalUsedBytes, totalVirtualUsedBytes()}); }

QString Summary::virtualSpaceUsageText() const {
    if (totalVirtualAllocatedBytes() < 1) return QStringLiteral("0 B");
    return VexoByteFormatter::format(totalVirtualUsedBytes()) + " / " +
           VexoByteFormatter::format(totalVirtualAllocatedBytes());
}

QString Summary::compactVirtualUsedToken() const {
    const double used = double(totalVirtualUsedBytes()) / 1e9, allocated = double(totalVirtualAllocatedBytes()) / 1e9;
    if (used >= 1) return QString::number(used, 'f', used >= 100 ? 0 : 1) + u'G';
    if (used > 0) return QString::number(used * 1000, 'f', 0) + u'M';
    if (allocated <= 0) return QStringLiteral("0G");
    return QString::number(allocated, 'f', allocated >= 10 ? 0 : 1) + u'G';
}

QString Summary::compactBadgeText() const {
    using VexoByteFormatter::format;
    QStringList parts;
    if (activeDiskPoolCount > 0) parts << "Pool " + format(diskPoolVirtualBytes);
    if (mountedSparseDiskCount > 0) parts << "vDisk " + format(sparseDiskVirtualBytes);
    if (mountedRAMDiskCount > 0) parts << "RAMDisk " + format(ramDiskTotalBytes);
    if (swapUsedBytes > 0)
        parts << "Swap " + format(swapUsedBytes);
    else if (swapTotalBytes > 0 && parts.isEmpty())
        parts << "Swap 0 B / " + format(swapTotalBytes);
    return parts.join(" + ");
}

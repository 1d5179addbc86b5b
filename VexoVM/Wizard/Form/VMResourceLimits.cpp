/*
 * Derives the processor and memory choices for a new machine from what its host has.
 */
#include "VexoVM/Wizard/Form/VMResourceLimits.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include <set>

qint64 VMResourceLimits::pCoreLimit(const HostVirtualizationCapabilities& host) {
    return host.performanceCoreCount > 0 ? host.performanceCoreCount : host.recommendedMaxCPUCount();
}

QList<qint64> VMResourceLimits::cpuQuickOptions(const HostVirtualizationCapabilities& host,
                                                const VMMachineSpec& machine) {
    std::set<qint64> counts;
    // Once pulled into the allowed range, counts can coincide, and the set merges and sorts them:
    // between 1 and 4, the picks 2, 4, 6, 8 and a core limit of 4 become 2 and 4.
    for (const qint64 count : QList<qint64>{2, 4, 6, 8, pCoreLimit(host)})
        counts.insert(qMin(qMax(count, host.minAllowedCPUCount), VMHostFit::maxCPUCount(machine, host)));
    return {counts.begin(), counts.end()};
}

QList<qint64> VMResourceLimits::ramQuickOptions(const HostVirtualizationCapabilities& host) {
    QList<qint64> sizes{2, 4, 6, 8, 12, 16, 24};
    // Sizes above the limit are dropped, not lowered to it; a limit of 10 leaves 2, 4, 6 and 8.
    sizes.removeIf([&](qint64 size) { return size > host.recommendedMaxMemoryGB(); });
    return sizes;
}

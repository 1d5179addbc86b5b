/*
 * Derives a fraction, a label and yes-or-no answers from the host's fields without changing them.
 */
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"

double HostVirtualizationCapabilities::hostMemoryUsedFraction() const {
    // Memory of 0 means unknown, and dividing by it would give no usable fraction.
    if (hostPhysicalMemoryBytes == 0) return 0;
    return qMin(double(hostMemoryUsedBytes) / double(hostPhysicalMemoryBytes), 1.0);
}

QString HostVirtualizationCapabilities::coreTopologyLabel() const {
    // With either kind of core unknown just the total is shown, as in "10c".
    if (performanceCoreCount < 1 || efficiencyCoreCount < 1) return QStringLiteral("%1c").arg(hostCPUCount);
    return QStringLiteral("%1c (%2P+%3E)").arg(hostCPUCount).arg(performanceCoreCount).arg(efficiencyCoreCount);
}

bool HostVirtualizationCapabilities::runsNatively(VMArchitecture architecture) const {
    // True if both sides agree: ARM64 on Apple Silicon, or x86_64 elsewhere.
    return hasVirtualizationEntitlement && isAppleSilicon == (architecture == VMArchitecture::arm64Native);
}

bool HostVirtualizationCapabilities::hasQEMU(VMArchitecture architecture) const {
    return (architecture == VMArchitecture::arm64Native ? qemuARM64Path : qemuX86Path).has_value();
}

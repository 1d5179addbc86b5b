/*
 * Names the tiers and turns one, together with a guest system and a host, into processor, memory
 * and disk sizes that compare as a whole.
 */
#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMGuestOS.h"

// Sizes for a kind of work, scaled to the host.
enum class VMWorkloadTier { micro, balanced, pro, maxPCore };

QString title(VMWorkloadTier tier);
QString subtitle(VMWorkloadTier tier);
QString symbolName(VMWorkloadTier tier);

struct VMMachineSizes {
    qint64 cpuCount, memoryGB, diskSizeGB;
    bool operator==(const VMMachineSizes&) const = default;
};
VMMachineSizes sizesFor(VMWorkloadTier tier, VMGuestOS os, const HostVirtualizationCapabilities& host);

#pragma once
#include "VexoKit/Texts/VexoLanguage.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMGuestOS.h"

// Sizes for a kind of work, scaled to the host.
enum class VMWorkloadTier { micro, balanced, pro, maxPCore };

QString title(VMWorkloadTier tier, VexoLanguage language);
QString subtitle(VMWorkloadTier tier, VexoLanguage language);
QString symbolName(VMWorkloadTier tier);

struct VMMachineSizes {
    qint64 cpuCount, memoryGB, diskSizeGB;
    bool operator==(const VMMachineSizes&) const = default;
};
VMMachineSizes sizesFor(VMWorkloadTier tier, VMGuestOS os, const HostVirtualizationCapabilities& host);

#pragma once
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// What stands beside a choice that copies disks by itself. Nothing where copies share their blocks with the original.
inline QString copyCost(const VMStudioViewModel& studio, std::optional<qint64> bytes = {}) {
    const HostVirtualizationCapabilities& host = *studio.hostCapabilities;
    if (host.hostPhysicalMemoryBytes == 0 || host.storageSharesBlocks || bytes == 0) return {};
    if (!bytes)
        return vexoText("Copies the machine's whole disk each time on this drive.",
                        "Bu sürücüde her seferinde makinenin tüm diskini kopyalar.");
    const QString size = VexoByteFormatter::format(*bytes);
    return vexoText("Copies {0} each time on this drive.", "Bu sürücüde her seferinde {0} kopyalar.", {size});
}

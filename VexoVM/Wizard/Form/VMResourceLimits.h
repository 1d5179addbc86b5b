#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"

struct VMMachineSpec;

// What the sliders and quick picks of a new machine offer on a host.
namespace VMResourceLimits {

qint64 pCoreLimit(const HostVirtualizationCapabilities& host); // more processors than this slow a guest down
QList<qint64> cpuQuickOptions(const HostVirtualizationCapabilities& host, const VMMachineSpec& machine);
QList<qint64> ramQuickOptions(const HostVirtualizationCapabilities& host);

} // namespace VMResourceLimits

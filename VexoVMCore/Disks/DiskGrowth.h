#pragma once
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMGuestOS.h"

struct VMMachineSpec;

// Growth of a disk that is nearly full.
namespace DiskAndAPFSSnapshotEngine {

struct AutoExpandDiskDecision {
    bool shouldExpand = false;
    qint64 currentSizeGB = 4, targetSizeGB = 4, allocatedBytes = 0;
    double usedFraction = 0;
    bool operator==(const AutoExpandDiskDecision&) const = default;
};
struct AutoExpandDiskQuestion {
    qint64 currentSizeGB = 4, maxAutoExpandDiskGB = 256, allocatedBytes = 0, hostFreeBytes = 0;
    bool autoExpandEnabled = true;
    qint64 stepGB = 32;
    double triggerThreshold = 0.85;
};
AutoExpandDiskDecision evaluateAutoExpand(const AutoExpandDiskQuestion& question);
// The caller stores the target size in the machine's record when the disk was grown.
AutoExpandDiskDecision autoExpandDiskIfNeeded(const VMMachineClaim& claim, const VMMachineSpec& machine,
                                              qint64 hostFreeBytes, const VMDiskWork& work = {});

// Commands for the guest's shell: let the root file system fill a grown disk, and report freed blocks to the host.
QString renderGuestGrowPartitionCommand(VMGuestOS guestOS);
QString renderGuestTrimCommand(VMGuestOS guestOS);

} // namespace DiskAndAPFSSnapshotEngine

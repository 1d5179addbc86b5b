#pragma once
#include "VexoVMCore/Disks/VMDiskError.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"

namespace DiskAndAPFSSnapshotEngine {

// Gives the host back the blocks of a disk that read as zeros. Ends early, with what it has done so far, when it is
// stopped or a start asks for the machine.
struct DiskCompactionResult {
    qint64 logicalBytes = 0, beforeAllocatedBytes = 0, afterAllocatedBytes = 0;
    bool endedEarly = false;
    qint64 reclaimedBytes() const { return qMax(0, beforeAllocatedBytes - afterAllocatedBytes); }
    bool operator==(const DiskCompactionResult&) const = default;
};
DiskCompactionResult compactSparseRawDisk(const VMMachineClaim& claim, const QString& path,
                                          const VMDiskWork& work = {});

} // namespace DiskAndAPFSSnapshotEngine

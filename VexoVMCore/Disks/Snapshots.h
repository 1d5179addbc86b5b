#pragma once
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMSnapshot.h"

struct VMMachineSpec;
namespace VMManagerService {
struct Clone;
}

// Snapshots of machines. The caller inserts a new record at the front of the machine's list, and forgets that its files
// are Unrecorded when the record is stored.
namespace DiskAndAPFSSnapshotEngine {

VMSnapshot createSnapshot(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& name,
                          const QString& notes, const VMDiskWork& work = {});
// While the machine runs. Unless the copy of its disk shares its blocks, that is an empty file of the right
// size, for the engine to fill while it has the room for it.
struct LiveSnapshot {
    VMSnapshot snapshot;
    std::shared_ptr<Platform::PromisedRoom> room;
};
LiveSnapshot beginLiveSnapshot(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& name,
                               const QString& notes);
// Why the memory that a snapshot holds can't come back with its disk; nothing when it can, or there is none.
struct VMMemoryLoss {
    enum class Kind {
        dataDisk,    // was changed since
        networkDisk, // may have been
        gone,
        unfit // for this computer, as `why` tells
    };
    Kind kind;
    QString why = {};
    QString text() const;
};
std::optional<VMMemoryLoss> memoryLoss(const VMSnapshot& snapshot, const VMMachineSpec& machine, bool inBranch = false);
// Whether the memory that a snapshot holds fits the data disks as they are, be it that another computer has to run it.
bool memoryFitsDataDisks(const VMSnapshot& snapshot, const VMMachineSpec& machine);
// True when the machine is hibernated afterwards. The caller stores what is as it was then.
bool restoreSnapshot(const VMMachineClaim& claim, const VMSnapshot& snapshot, const VMMachineSpec& machine,
                     const VMDiskWork& work = {});
// Takes over into a record how large the snapshot's disk was, what it starts on, and all that its memory fits where
// that comes back. What somebody has switched off since, stays off.
void adoptHardware(VMMachineSpec& machine, const VMSnapshot& snapshot, bool isHibernated);
VMManagerService::Clone branchMachineFromSnapshot(const VMMachineClaim& claim, const VMSnapshot& snapshot,
                                                  const VMMachineSpec& source, const QString& newName,
                                                  const QString& storageRoot, const VMDiskWork& work = {});
// Takes a snapshot out of the machine's record: its children and the active mark move to its parent.
void removeSnapshotRecord(VMMachineSpec& machine, const QUuid& snapshotID);
// Takes the oldest automatic snapshots beyond the machine's limit out of its record and returns them.
QList<VMSnapshot> enforceAutoSnapshotRetention(VMMachineSpec& machine);
// The files of one that no record names any more. Also while the machine runs.
void deleteSnapshotFiles(const VMSnapshot& snapshot, const VMMachineSpec& machine);
QStringList snapshotFiles(const VMSnapshot& snapshot, const VMMachineSpec& machine);

} // namespace DiskAndAPFSSnapshotEngine

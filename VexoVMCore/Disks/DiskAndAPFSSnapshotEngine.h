#pragma once
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMDisks.h"
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMSnapshot.h"

struct VMMachineSpec;
namespace VMBundleArchive {
struct Imported;
}
namespace VMManagerService {
struct Clone;
}

// What is done to the files of machines at rest. Everything that takes a VMDiskWork can take long: call it by
// Platform::inBackground(). Whoever passes a claim on keeps it until the machine's record says what was done:
//
//   const auto claim = VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::snapshot);
//   const auto work = [=] { return createSnapshot(claim, machine, name, notes); };
//   const VMSnapshot made = co_await Platform::inBackground(work);
//
// Sizes in GB count 2^30 bytes. Failures are VMDiskError, Platform::Files::Error or VMDiskWorkStopped.
//
// "APFS" in a name, here and in the records, means copies that share their blocks with the original, as Btrfs and XFS
// make them too. The code stands by subject: DiskImages, Snapshots, BurnerSessions, VMBundleArchive, DiskImport,
// Compaction and DiskGrowth.
namespace DiskAndAPFSSnapshotEngine {

// Disk images: raw files whose unwritten ranges are holes.
constexpr qint64 largestGB = 4096;
void createSparseRawDisk(const QString& path, qint64 sizeGB);
void expandSparseRawDisk(const VMMachineClaim& claim, const QString& path, qint64 newSizeGB);
qint64 logicalFileSizeBytes(const QString& path); // 0 when it can't be read, as below
qint64 actualAllocatedBytes(const QString& path);
// What was written to a disk so far; nothing where its drive can't tell, as with FAT and exFAT: they know no holes, so
// that each file takes its whole size from the beginning.
std::optional<qint64> writtenBytes(const QString& disk);
bool isBlank(const QString& disk); // nobody has ever written to it
// True when the copy shares its blocks with the original, false when it is a full one.
bool cloneFileAPFS(const QString& from, const QString& to, const VMDiskWork& work = {});
VMExtraDisk createSecondaryDisk(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& name,
                                qint64 sizeGB, bool readOnly);

// Snapshots. The caller inserts a new record at the front of the machine's list, and forgets that its files are
// Unrecorded when the record is stored; so with a new disk above.
VMSnapshot createSnapshot(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& name,
                          const QString& notes, const VMDiskWork& work = {});
// The same while the machine runs. Unless the copy of its disk shares its blocks, that is an empty file of the right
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
// Whether that memory fits the data disks as they are, be it that another computer has to run it.
bool memoryFitsDataDisks(const VMSnapshot& snapshot, const VMMachineSpec& machine);
// True when the machine is hibernated afterwards. The caller stores what is as it was then.
bool restoreSnapshot(const VMMachineClaim& claim, const VMSnapshot& snapshot, const VMMachineSpec& machine,
                     const VMDiskWork& work = {});
// Takes over into a record what the snapshot's disk starts on, and all that its memory fits where that comes back. What
// somebody has switched off since, stays off.
void adoptHardware(VMMachineSpec& machine, const VMSnapshot& snapshot, bool isHibernated);
VMManagerService::Clone branchMachineFromSnapshot(const VMMachineClaim& claim, const VMSnapshot& snapshot,
                                                  const VMMachineSpec& source, const QString& newName,
                                                  const QString& storageRoot, const VMDiskWork& work = {});
// Takes a snapshot out of the machine's record: its children and the active mark move to its parent.
void removeSnapshotRecord(VMMachineSpec& machine, const QUuid& snapshotID);
// Takes the oldest automatic snapshots beyond the machine's limit out of its record and returns them.
QList<VMSnapshot> enforceAutoSnapshotRetention(VMMachineSpec& machine);
// Next to either: a snapshot's files, which no record names any more. Also while the machine runs.
void deleteSnapshotFiles(const VMSnapshot& snapshot, const VMMachineSpec& machine);
QStringList snapshotFiles(const VMSnapshot& snapshot, const VMMachineSpec& machine);

// Burner runs boot from a copy of the machine that is thrown away. Returns the copy's folder, laid out like a bundle.
QString prepareBurnerClone(const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work = {});
// At launch: removes the workspaces that an earlier process left, and says how many.
int sweepOrphanBurnerSessions(const QList<VMMachineSpec>& machines);
// At launch: removes the bundles, disks and snapshots that an earlier process was making or deleting when it died. The
// machines are those of an inventory that could be read.
void sweepUnrecordedFiles(const QString& storageRoot, const QList<VMMachineSpec>& machines);

// Portable archives (.vexovm.tar.gz).
void exportBundleArchive(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& destination,
                         const VMDiskWork& work = {});
// How much it packs, when that is more than a file can hold at the destination: FAT has a limit.
std::optional<qint64> mayOutgrowDrive(const VMMachineSpec& machine, const QString& destination,
                                      qint64 limit = qint64(4) << 30);
VMBundleArchive::Imported importBundleArchive(const QString& archive, const QString& storageRoot,
                                              const VMDiskWork& work = {});

// Disk images of other products.
bool isExternalVirtualDiskFormat(const QString& path);
bool requiresQemuImgConversion(const QString& path);
// By what it holds, where its name tells nothing: other programs keep their disks without a suffix. Blocks.
enum class ImageKind { none, disc, disk };
ImageKind imageKind(const QString& path);
void convertExternalDiskToRaw(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              const std::optional<QString>& qemuImgPath, const VMDiskWork& work = {});
// Returns the size of the disk in GB, for the machine's record.
qint64 importPrimaryDiskImage(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              qint64 targetDiskSizeGB, const std::optional<QString>& qemuImgPath,
                              const VMDiskWork& work = {});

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

// Growth of a disk that is nearly full.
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
                                              qint64 hostFreeBytes);

// Commands for the guest's shell: let the root file system fill a grown disk, and report freed blocks to the host.
QString renderGuestGrowPartitionCommand(VMGuestOS guestOS);
QString renderGuestTrimCommand(VMGuestOS guestOS);

} // namespace DiskAndAPFSSnapshotEngine

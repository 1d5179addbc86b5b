#pragma once
#include "VexoVMCore/Disks/VMDiskError.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMDisks.h"

struct VMMachineSpec;

// The disks of machines at rest: raw files whose unwritten ranges are holes. Sizes in GB count 2^30 bytes.
//
// "APFS" in a name, here and in the records, means copies that share their blocks with the original, as Btrfs and XFS
// make them too.
namespace DiskAndAPFSSnapshotEngine {

constexpr qint64 largestGB = 4096;
void createSparseRawDisk(const QString& path, qint64 sizeGB);
void expandSparseRawDisk(const VMMachineClaim& claim, const QString& path, qint64 newSizeGB);
qint64 logicalFileSizeBytes(const QString& path); // 0 when it can't be read
qint64 actualAllocatedBytes(const QString& path); // 0 when it can't be read
qint64 sizeInGB(const QString& disk);             // rounded up; 0 when there is none
// The bytes of a disk that is smaller than it was, as after a copy that ended early; nothing where it is whole or away.
std::optional<qint64> leftOfCutOff(const VMMachineSpec& machine, const QString& disk, qint64 sizeGB);
// Those that are smaller than the machine's record says, as after a copy that ended early: "disk.img (1.86 of 2 GB
// left)". The record then says what is there.
QStringList fitToCutOffDisks(VMMachineSpec& machine);
// What was written to a disk so far; nothing where its drive can't tell, as with FAT and exFAT: they know no holes, so
// that each file takes its whole size from the beginning.
std::optional<qint64> writtenBytes(const QString& disk);
bool isBlank(const QString& disk); // nobody has ever written to it
// True when the copy shares its blocks with the original, false when it is a full one.
bool cloneFileAPFS(const QString& from, const QString& to, const VMDiskWork& work = {});
VMExtraDisk createSecondaryDisk(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& name,
                                qint64 sizeGB, bool readOnly);

} // namespace DiskAndAPFSSnapshotEngine

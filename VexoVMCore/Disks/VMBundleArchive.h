#pragma once
#include "VexoVMCore/Disks/Gzip.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// A machine's bundle as one stream of bytes: a compressed tar of its folder, with the machine's record inside.
namespace VMBundleArchive {

void write(const VMMachineSpec& machine, const ByteSink& sink, const VMDiskWork& work);
qint64 size(const VMMachineSpec& machine); // before it is compressed

struct Imported {
    VMMachineSpec machine;
    QStringList remarks;    // what its new owner should hear; its notes say it too
    bool isGuessed = false; // its record was damaged, or there was none
};
// Makes a new machine of a stream, which may come from a stranger: nothing stays of one that is refused. `size` is the
// stream's own: what it holds takes no less.
Imported read(const ByteSource& source, const QString& storageRoot, qint64 size = 0);

} // namespace VMBundleArchive

// Portable archives (.vexovm.tar.gz).
namespace DiskAndAPFSSnapshotEngine {

void exportBundleArchive(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& destination,
                         const VMDiskWork& work = {});
// How much it packs, when that is more than a file can hold at the destination: FAT has a limit.
std::optional<qint64> mayOutgrowDrive(const VMMachineSpec& machine, const QString& destination,
                                      qint64 limit = qint64(4) << 30);
VMBundleArchive::Imported importBundleArchive(const QString& archive, const QString& storageRoot,
                                              const VMDiskWork& work = {});

} // namespace DiskAndAPFSSnapshotEngine

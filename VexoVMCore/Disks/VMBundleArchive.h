#pragma once
#include "VexoVMCore/Disks/Gzip.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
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

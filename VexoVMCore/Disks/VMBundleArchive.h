#pragma once
#include "VexoVMCore/Disks/Gzip.h"
#include "VexoVMCore/Disks/VMDiskWork.h"

struct VMMachineSpec;

// A machine's bundle as one stream of bytes: a compressed tar of its folder, with the machine's record inside.
namespace VMBundleArchive {

void write(const VMMachineSpec& machine, const ByteSink& sink, const VMDiskWork& work);

// Makes a new machine of a stream, which may come from a stranger: nothing stays of one that is refused.
VMMachineSpec read(const ByteSource& source, const QString& storageRoot);

} // namespace VMBundleArchive

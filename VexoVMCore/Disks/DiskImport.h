#pragma once
#include "VexoVMCore/Disks/VMDiskError.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"

// Disk images of other products.
namespace DiskAndAPFSSnapshotEngine {

bool isExternalVirtualDiskFormat(const QString& path);
bool requiresQemuImgConversion(const QString& path);
// By what it holds, where its name tells nothing: other programs keep their disks without a suffix. Blocks.
enum class ImageKind { none, disc, disk };
ImageKind imageKind(const QString& path);
// What to tell a person who chose an image as some systems offer it for download; empty for all other files.
QString askToUnpack(const QString& path);
void convertExternalDiskToRaw(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              const std::optional<QString>& qemuImgPath, const VMDiskWork& work = {});
// Returns the size of the disk in GB, for the machine's record.
qint64 importPrimaryDiskImage(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              qint64 targetDiskSizeGB, const std::optional<QString>& qemuImgPath,
                              const VMDiskWork& work = {});

} // namespace DiskAndAPFSSnapshotEngine

#pragma once
#include <QStringList>

struct VexoVMSettings;

// The folder that somebody chose for machines. Its drive may be away, and the mount point still there: a machine made
// in that would be hidden as soon as the drive is back.
namespace StorageFolder {

// Where the folder's drive is mounted, or nothing while that is away: the folder, which held these machines, has then
// fallen back to the drive below the one that it was on before. Blocks.
QString mountPoint(const QString& folder, const QString& before, const QStringList& machines);

// Whether a path lies on a drive that is late or unplugged, also on the storage folder's that somebody mounts by hand.
// Folders may have been made in its empty place. Blocks.
bool awaitsDrive(const QString& path, const VexoVMSettings& settings);

} // namespace StorageFolder

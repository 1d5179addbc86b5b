#pragma once
#include <QStringList>

// The folder that somebody chose for machines. Its drive may be away, and the mount point still there: a machine made
// in that would be hidden as soon as the drive is back.
namespace StorageFolder {

// Where the folder's drive is mounted, or nothing while that is away: the folder, which held these machines, has then
// fallen back to the drive below the one that it was on before. Blocks.
QString mountPoint(const QString& folder, const QString& before, const QStringList& machines);

} // namespace StorageFolder

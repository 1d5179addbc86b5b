#pragma once
#include <QStringList>

// The folder that somebody chose for machines. Its drive may be away, and the mount point still there: a machine made
// in that would be hidden as soon as the drive is back. So a mark lies in the folder itself.
namespace StorageFolder {

enum class State { marked, unmarked, away };
// Marks a folder that is new. One that was marked before, or held these machines, and now has neither, is away. Blocks.
State look(const QString& folder, bool wasMarked, const QStringList& machines);

} // namespace StorageFolder

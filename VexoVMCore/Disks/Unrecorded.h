#pragma once
#include <QStringList>

// Files and folders that the inventory doesn't name yet, or not any more, have a mark beside them. When a process dies
// before the inventory is written, the next launch settles them: what is named loses its mark, the rest goes.
namespace Unrecorded {

// Where no mark can be written, as on a full disk, a kill leaves files behind: nothing else depends on it.
void mark(const QStringList& paths);
void forget(const QStringList& paths); // they are recorded now
bool remove(const QStringList& paths); // with their marks; false when something is left
bool isMarked(const QString& path);
bool isMark(const QString& name);

// The name of something that isn't whole yet and gets its own name later. XXXXXX stands for random characters.
QString unfinishedName();

// Settles what an earlier process left in a folder. `recorded` are the names that the inventory knows.
void sweep(const QString& folder, const QStringList& recorded);
void sweepUnfinished(const QString& folder); // only what never was whole

} // namespace Unrecorded

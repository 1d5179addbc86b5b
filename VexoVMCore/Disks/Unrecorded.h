#pragma once
#include <QStringList>

// Files and folders that the inventory doesn't name yet, or not any more, have a mark beside them. When a process dies
// before the inventory is written, the next launch settles them: what is named loses its mark, the rest goes.
namespace Unrecorded {

// Throws when the drive takes no mark: it wouldn't let go of the files either, and their record is still there. Only on
// a full one a kill leaves files behind, since people delete to make room.
void mark(const QStringList& paths);
void forget(const QStringList& paths); // they are recorded now
void remove(const QStringList& paths); // with their marks; throws when something is left
bool isMarked(const QString& path);
bool isMark(const QString& name);

// The name of something that isn't whole yet and gets its own name later. XXXXXX stands for random characters.
QString unfinishedName();
bool isBeingFilled(const QString& folder); // by this process or another studio

// Settles what an earlier process left in a folder. `recorded` are the names that the inventory knows.
void sweep(const QString& folder, const QStringList& recorded);
void sweepUnfinished(const QString& folder); // only what never was whole

} // namespace Unrecorded

#pragma once
#include <QTemporaryDir>

// Names and places for files that pass between host and guest. Nothing here replaces what is there already. Failures
// are Platform::Files::Error.
namespace DroppedFiles {

inline constexpr qsizetype longestName = 255; // in bytes, on the file systems of hosts and guests

// One name that every system takes, from a name or a path that anybody may have made up.
QString sanitizeFilename(const QString& text);
// The name, cut as far as is needed for the ending to fit behind it.
QString fitted(const QString& name, const QString& ending = {});

// Gives a finished file or folder the first free of "name.ext", "name-1.ext" … in its own file system. Returns its
// path.
QString moveInto(const QString& folder, const QString& name, const QString& from);
// The first of those names that isn't taken where the case of letters makes no difference.
QString freeName(const QString& name, const QStringList& taken);

// Copies a file, or a folder with all that is in it, to a path that is free. Links inside a folder stay links.
void copy(const QString& from, const QString& to);
// The copy appears under a free name when it is whole. Returns its path.
QString copyInto(const QString& folder, const QString& from);

// A hidden folder in which something takes shape before it gets its name beside it; goes with what is left in it.
QTemporaryDir workplaceIn(const QString& folder);

} // namespace DroppedFiles

#pragma once
#include "VexoVMCore/Guests/FileTree.h"
#include <QStringList>

// Names and places for files that pass between host and guest. Nothing here replaces what is there already. Failures
// are Platform::Files::Error.
namespace DroppedFiles {

// One name that every system takes, from a name or a path that anybody may have made up.
QString sanitizeFilename(const QString& text);
// For each the first of "name.ext", "name-1.ext" … that is neither taken nor given to an earlier one, where the case of
// letters makes no difference.
QStringList freeNames(const QStringList& names, const QStringList& taken);

// Copies a file, or a folder with all that is in it, to a path that is free and out of guests' reach.
void copy(const QString& from, const QString& to, FileTree::Content content = FileTree::Content::copied);

// Where files wait for their guests, and where things take shape that are on their way: no guest can write there.
QString stagingFolder();

// A new folder below the staging folder; goes with what is left in it.
class Workplace {
public:
    explicit Workplace(const QString& stagingFolder = DroppedFiles::stagingFolder());
    Workplace(Workplace&& other) noexcept : m_folder(std::exchange(other.m_folder, {})) {}
    ~Workplace();
    QString path(const QString& name) const { return m_folder + u'/' + name; }
    int removeLinksOut() const; // which lead out of it or nowhere; returns how many there were

private:
    QString m_folder;
};

// A folder in which guests may write, within one that a person has chosen. It is made if need be, and entered only to
// put something finished there: whatever a guest does to it meanwhile, nothing gets anywhere else.
struct GuestFolder {
    QString parent, name;
    QString path() const { return parent + u'/' + name; }
};
// They give a file or folder the first free name, once it is whole. Return its path. What comes from a workplace leaves
// the reserve where that takes a copy, as between two drives (see FileTree).
QString moveInto(const GuestFolder& folder, const QString& name, const QString& from,
                 std::optional<qint64> reserve = {});
QString copyInto(const GuestFolder& folder, const QString& from);

} // namespace DroppedFiles

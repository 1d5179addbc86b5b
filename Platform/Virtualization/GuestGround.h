#pragma once
#include "Platform/Foundation/NewFile.h"
#include <QFile>
#include <memory>

// The host's folders in which guests may write. A link in there may be a guest's, placed for somebody on the host to
// follow. So what a person chose, and whatever that refers to, is opened through here. Any thread; it asks the disk.
namespace Platform::GuestGround {

// All of them, whether or not their guests run: what one has left there stays.
void set(const QStringList& folders);

// Marks a link that a guest makes, in the nanoseconds of its time. Where its folder is shared no longer, or it was
// moved to another, nothing is found by way of it.
void markLink(int link);

// What a path stands for, opened with O_PATH. Links are followed as usual, but none out of such a folder: for that one
// it throws Files::Error, as for whatever else can't be opened.
Descriptor find(const QString& path);

// A file to read, under the name that the person knows.
std::unique_ptr<QFile> openFile(const QString& path);

// One to write. A guest's link of that name is replaced, and not followed.
NewFile newFile(const QString& path);

// Whether a guest could put something else there. Such a thing isn't run on the host.
bool guestsCanChange(const QString& path);

// The same for others to open: while this lives, its path leads to what was found, whatever guests do.
class Found {
public:
    explicit Found(const QString& path); // throws for a pipe, too: whoever opens it waits for its other end
    QString path() const;
    QString realPath() const;  // without links
    Descriptor folder() const; // that holds it, for what lies beside it
    // What another program complains about, by the path that a person knows.
    QString explained(QString complaint) const { return complaint.replace(path(), m_knownPath); }

private:
    QString m_knownPath;
    Descriptor m_descriptor;
};

} // namespace Platform::GuestGround

#pragma once
#include "Platform/Foundation/NewFile.h"
#include <QFile>
#include <memory>

// The host's folders in which guests may write. A link in there may be a guest's, placed for somebody on the host to
// follow. So what a person chose, and whatever that refers to, is opened through here. Any thread; it asks the disk.
namespace Platform::GuestGround {

// All folders in which guests may write, also of guests that don't run: what one has left there stays.
void set(const QStringList& folders);

// Marks a link that a guest makes, in the nanoseconds of its time. Where its folder is shared no longer, or it was
// moved to another, nothing is found by way of it.
void markLink(int link);

// What a path stands for, opened with O_PATH. Links are followed as usual, but none out of a folder in which guests may
// write: for that one it throws Files::Error, as for whatever else can't be opened.
Descriptor find(const QString& path);

// A file to read, under the name that the person knows.
std::unique_ptr<QFile> openFile(const QString& path);

// A file to write. A guest's link of that name is replaced, and not followed.
NewFile newFile(const QString& path);

// Whether a guest could put something else in that place. What guests can change isn't run on the host.
bool guestsCanChange(const QString& path);

// For another program to open what a path stands for: while this lives, path() leads to what was found, whatever guests
// do.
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

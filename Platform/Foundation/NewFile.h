#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Writeback.h"
#include <QTemporaryFile>
#include <optional>

namespace Platform {

// A file that gets its name when it is whole. Whatever dies before then, by an error or a kill, leaves nothing behind,
// and a file that had the name stays as it was.
class NewFile {
public:
    // Some drives know no file without a name, and a kill leaves it there: `draftName` is what it is called until it is
    // whole, with XXXXXX for random characters. By itself it says whose draft it is.
    explicit NewFile(const QString& path, const QString& draftName = {});
    // Where a path leads in the end. The links on the way stay as they are: a disk may be on another drive.
    static QString placeOf(const QString& path);
    // Instead of whatever has the name in that folder, links included.
    NewFile(Descriptor folder, const QString& name);
    QString path() const; // where it will be, whatever links lead there
    int descriptor() const { return m_file.handle(); }
    void setPermissions(QFileDevice::Permissions permissions); // at first it is for its owner only
    void append(const char* bytes, qint64 size);
    void sync();                                                                 // onto the disk
    void commit();                                                               // into its place
    void becomes(const QByteArray& whole, QFileDevice::Permissions permissions); // all steps at once

private:
    NewFile(Descriptor&& folder, const QString& path, const QString& draftName);

    const Descriptor m_folder; // none where the path says it all
    const QString m_path;
    QTemporaryFile m_file;
    qint64 m_size = 0;
    std::optional<Writeback> m_writeback;
};

void syncFile(const QString& path);   // that another program has written
void syncFolder(const QString& path); // names live in folders

} // namespace Platform

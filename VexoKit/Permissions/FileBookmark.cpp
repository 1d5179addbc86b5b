/*
 * Remembers a file by device, inode and time of birth, and finds it again by these when nothing is
 * left at its path. The search widens from the old folder outwards and gives up after a fixed
 * number of entries.
 */
#include "VexoKit/Permissions/FileBookmark.h"
#include <QDirIterator>
#include <QQueue>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

std::optional<FileBookmark> FileBookmark::of(const QString& path) {
    struct statx file {};
    // A symbolic link is remembered as itself, not as its target, and looking does not set off an
    // automount.
    if (::statx(AT_FDCWD, QFile::encodeName(path).constData(), AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT,
                STATX_INO | STATX_BTIME, &file) != 0)
        return {};
    const bool hasBirth = file.stx_mask & STATX_BTIME;
    // Without a time of birth from the file system this is 0, and comparing then rests on device
    // and inode alone.
    return FileBookmark{path, qint64(makedev(file.stx_dev_major, file.stx_dev_minor)), qint64(file.stx_ino),
                        hasBirth ? file.stx_btime.tv_sec * 1'000'000'000 + file.stx_btime.tv_nsec : 0};
}

static bool isSameFile(const FileBookmark& a, const FileBookmark& b) {
    return a.device == b.device && a.inode == b.inode && a.birthNanoseconds == b.birthNanoseconds;
}

// Nearest first: the folder that held it, what lies below that, and then the same from each folder above.
static std::optional<FileBookmark> searchAround(const FileBookmark& wanted, int entriesLeft) {
    QString searched;
    // For /a/b/c the tops are /a/b, /a and /. The parent of / is / again, which equals `searched`
    // and ends the loop.
    for (QString top = QFileInfo(wanted.path).path(); top != searched;
         searched = std::exchange(top, QFileInfo(top).path())) {
        for (QQueue<QString> folders{{top}}; !folders.isEmpty();) {
            QDirIterator entries(folders.dequeue(),
                                 QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
            while (entries.hasNext()) {
                // One budget for the whole search, not for each folder; when it is used up the
                // result is empty.
                if (--entriesLeft < 0) return {};
                const QFileInfo entry = entries.nextFileInfo();
                const auto found = FileBookmark::of(entry.filePath());
                if (!found || found->device != wanted.device) continue;
                if (isSameFile(*found, wanted)) return found;
                // Links are not followed, which could lead in circles, and the tree searched in
                // the round before is not entered again.
                if (entry.isDir() && !entry.isSymLink() && found->path != searched) folders.enqueue(found->path);
            }
        }
    }
    return {};
}

std::optional<FileBookmark> FileBookmark::resolved() const {
    // Programs save a document by putting a new file in its place.
    if (const auto inPlace = of(path)) return inPlace;
    return searchAround(*this, 50'000);
}

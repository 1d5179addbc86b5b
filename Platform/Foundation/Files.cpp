/*
 * Finds the folders for data, caches and temporary files, and reads, replaces and moves files. The
 * temporary folder is made at the first call of temporary() and checked at each later one. A lock
 * on it tells other processes that it is in use, and a mark inside that it is of this kind; what a
 * killed process left is removed when another one makes its folder.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/NewFile.h"
#include <QDir>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>

namespace Platform::Files {

// Qt has no word for a write that breaks off, as it does when the disk is full.
Error::Error(const QFileDevice& file)
    : Error(file.fileName(),
            file.error() == QFileDevice::NoError ? systemError(ENOSPC) : systemError(file.errorString())) {}

QString applicationSupport() { return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation); }
QString caches() { return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation); }
QString home() { return QDir::homePath(); }

QString resources() {
    return QDir::cleanPath(QCoreApplication::applicationDirPath() + QStringLiteral("/../share/VexoVM"));
}

namespace {

// O_CLOEXEC matters for the lock: a program started from here would otherwise inherit the
// descriptor and could keep the folder locked after this process has ended.
Descriptor openFolder(const QString& path) {
    return Descriptor(::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

bool lock(const Descriptor& folder) { return ::flock(folder.get(), LOCK_EX | LOCK_NB) == 0; }

// Written once the folder is locked. A folder without it is somebody else's, whatever its name.
QString temporaryMark(const QString& folder) { return folder + QStringLiteral("/.temporary-folder-of-vexovm"); }

// Whole disk images may lie in the folder of a process that was killed.
void removeAbandonedFolders(const QString& pattern) {
    const QDir place(QDir::tempPath(), pattern, QDir::NoSort, QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot);
    // Getting the lock shows that no living process holds the folder. One that was just made and
    // isn't locked yet has no mark, and is left alone.
    for (const QFileInfo& folder : place.entryInfoList())
        if (folder.ownerId() == ::getuid() && QFileInfo::exists(temporaryMark(folder.filePath())) &&
            lock(openFolder(folder.filePath())))
            QDir(folder.filePath()).removeRecursively();
}

// Whoever is short of room empties /tmp, and there may have been none at first.
class TemporaryFolder {
public:
    ~TemporaryFolder() { leave(); }
    QString path() {
        const std::lock_guard guard(m_lock);
        if (!isThere()) make();
        return m_folder->path();
    }

private:
    bool isThere() const {
        struct stat own {
        }, found{};
        // While m_opened holds the folder, its inode number can't go to another one, so equal
        // inode and device mean the same folder. lstat keeps a link with that name from counting.
        return m_folder && ::fstat(m_opened.get(), &own) == 0 &&
               ::lstat(QFile::encodeName(m_folder->path()).constData(), &found) == 0 && own.st_ino == found.st_ino &&
               own.st_dev == found.st_dev;
    }
    void leave() { // what has its name by now may be somebody else's
        if (m_folder) m_folder->setAutoRemove(isThere());
        m_folder.reset();
    }
    void make() {
        leave();
        auto folder = std::make_unique<QTemporaryDir>(QDir::tempPath() + QStringLiteral("/vexovm-XXXXXX"));
        if (!folder->isValid()) throw Error(QDir::tempPath(), systemError(folder->errorString()));
        // The new folder fits the pattern as well, but has no mark yet, so the sweep passes it
        // over.
        removeAbandonedFolders(QStringLiteral("vexovm-??????"));
        m_opened = openFolder(folder->path());
        if (!m_opened) throw Error(folder->path(), systemError());
        // Without the lock no mark is written, so that no other process takes the folder for an
        // abandoned one.
        if (lock(m_opened)) QFile(temporaryMark(folder->path())).open(QIODevice::WriteOnly);
        // Kept only now: after a throw above, m_folder is empty and the next path() tries again.
        m_folder = std::move(folder);
    }

    std::mutex m_lock;
    std::unique_ptr<QTemporaryDir> m_folder;
    Descriptor m_opened;
};

} // namespace

QString temporary() {
    static TemporaryFolder folder;
    return folder.path();
}

void makeFolder(const QString& path) {
    std::error_code problem;
    std::filesystem::create_directories(QFile::encodeName(path).toStdString(), problem);
    if (problem) throw Error(path, translated("The folder can't be created: %1").arg(systemError(problem.value())));
}

void makePrivateFolder(const QString& path) {
    makeFolder(path);
    const QByteArray name = QFile::encodeName(path);
    struct stat now {};
    // One that is private already can't be changed where its drive has turned read-only, and needn't be.
    if ((::stat(name.constData(), &now) != 0 || (now.st_mode & 0777) != 0700) && ::chmod(name.constData(), 0700) != 0)
        throw Error(path, translated("The folder can't be made private."));
}

QByteArray read(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) throw Error(file);
    const QByteArray bytes = file.readAll();
    // readAll() returns what it got before a failure, so only this check tells a part from the
    // whole.
    if (file.error() != QFileDevice::NoError) throw Error(file);
    return bytes;
}

QByteArray contents(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void replace(const QString& path, const QByteArray& bytes, QFileDevice::Permissions permissions) {
    NewFile(path).becomes(bytes, permissions);
}

void moveOver(const QString& from, const QString& to) {
    // Synced before the rename, or a power cut could leave the new name on a file whose bytes
    // never reached the disk. The folder follows, so that the rename itself lasts.
    syncFile(from);
    if (::rename(QFile::encodeName(from).constData(), QFile::encodeName(to).constData()) != 0)
        throw Error(to, systemError());
    syncFolder(QFileInfo(to).absolutePath());
}

// Folder "/a" and name "b.txt" give "/a/b.txt", while "../b" throws for its slash. A zero
// character would end the path early in a system call.
QString child(const QString& folder, const QString& name) {
    if (name.isEmpty() || name == QStringLiteral(".") || name == QStringLiteral("..") || name.contains(u'/') ||
        name.contains(QChar(0)))
        throw Error(folder, translated("\"%1\" isn't a plain file name.").arg(name));
    return folder + u'/' + name;
}

} // namespace Platform::Files

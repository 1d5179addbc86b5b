#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Descriptor.h"
#include <QDir>
#include <QSaveFile>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>

namespace Platform::Files {

// Qt has no word for a write that breaks off, as it does when the disk is full.
Error::Error(const QFileDevice& file)
    : Error(file.fileName(), file.error() == QFileDevice::NoError ? qt_error_string(ENOSPC) : file.errorString()) {}

QString applicationSupport() { return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation); }
QString caches() { return QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation); }
QString home() { return QDir::homePath(); }

QString resources() {
    return QDir::cleanPath(QCoreApplication::applicationDirPath() + QStringLiteral("/../share/VexoVM"));
}

namespace {

Descriptor lockedFolder(const QString& path) {
    Descriptor folder(::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    return ::flock(folder.get(), LOCK_EX | LOCK_NB) == 0 ? std::move(folder) : Descriptor();
}

// Written once the folder is locked. A folder without it is somebody else's, whatever its name.
QString temporaryMark(const QString& folder) { return folder + QStringLiteral("/.temporary-folder-of-vexovm"); }

// Whole disk images may lie in the folder of a process that was killed.
void removeAbandonedFolders(const QString& pattern) {
    const QDir place(QDir::tempPath(), pattern, QDir::NoSort, QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot);
    for (const QFileInfo& folder : place.entryInfoList())
        if (folder.ownerId() == ::getuid() && QFileInfo::exists(temporaryMark(folder.filePath())) &&
            lockedFolder(folder.filePath()))
            QDir(folder.filePath()).removeRecursively();
}

} // namespace

QString temporary() {
    static const QTemporaryDir folder(QDir::tempPath() + QStringLiteral("/vexovm-XXXXXX"));
    if (!folder.isValid()) throw Error(QDir::tempPath(), folder.errorString());
    static const Descriptor inUse = [] {
        removeAbandonedFolders(QStringLiteral("vexovm-??????"));
        Descriptor lock = lockedFolder(folder.path());
        if (lock) QFile(temporaryMark(folder.path())).open(QIODevice::WriteOnly);
        return lock;
    }();
    return folder.path();
}

void makeFolder(const QString& path) {
    std::error_code problem;
    std::filesystem::create_directories(QFile::encodeName(path).toStdString(), problem);
    if (problem) throw Error(path, QStringLiteral("The folder can't be created: ") + qt_error_string(problem.value()));
}

void makePrivateFolder(const QString& path) {
    makeFolder(path);
    if (!QFile::setPermissions(path, privateFile | QFileDevice::ExeOwner))
        throw Error(path, QStringLiteral("The folder can't be made private."));
}

QByteArray read(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) throw Error(file);
    const QByteArray bytes = file.readAll();
    if (file.error() != QFileDevice::NoError) throw Error(file);
    return bytes;
}

// A rename itself lives in the folder.
static void syncFolderOf(const QString& path) {
    const Descriptor folder(
        ::open(QFile::encodeName(QFileInfo(path).absolutePath()).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(folder.get());
}

void replace(const QString& path, const QByteArray& bytes, QFileDevice::Permissions permissions) {
    QSaveFile file(path);
    // Committing overlooks that buffered bytes find no room, and that the disk refuses them: it would put an empty file
    // in the old one's place.
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) || !file.setPermissions(permissions) ||
        file.write(bytes) != bytes.size())
        throw Error(file);
    if (::fsync(file.handle()) != 0) throw Error(path, qt_error_string(errno));
    if (!file.commit()) throw Error(file);
    syncFolderOf(path);
}

void moveOver(const QString& from, const QString& to) {
    const Descriptor file(::open(QFile::encodeName(from).constData(), O_RDONLY | O_CLOEXEC));
    if (!file || ::fsync(file.get()) != 0 ||
        ::rename(QFile::encodeName(from).constData(), QFile::encodeName(to).constData()) != 0)
        throw Error(to, qt_error_string(errno));
    syncFolderOf(to);
}

QString child(const QString& folder, const QString& name) {
    if (name.isEmpty() || name == QStringLiteral(".") || name == QStringLiteral("..") || name.contains(u'/') ||
        name.contains(QChar(0)))
        throw Error(folder, QStringLiteral("\"%1\" is no plain file name.").arg(name));
    return folder + u'/' + name;
}

} // namespace Platform::Files

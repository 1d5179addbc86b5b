/*
 * Writes a file under a draft name and renames it over its target once it is complete. The
 * constructor settles the target and opens the draft in the same folder, since a rename can't
 * cross drives. Bytes go straight to the descriptor through append(); then sync() and commit()
 * must follow in this order, as commit() doesn't sync the contents itself. Failures are thrown
 * with the path that a person would know.
 */
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace Platform {

QString NewFile::placeOf(const QString& path) {
    std::filesystem::path place = QFile::encodeName(path).toStdString();
    std::error_code problem;
    for (int links = 0; std::filesystem::is_symlink(place, problem); ++links) {
        if (links == 40) throw Files::Error(path, systemError(ELOOP));
        // A relative target starts at the link's folder, an absolute one replaces the path: from
        // /a/disk, "../b/disk" gives /a/../b/disk, and "/b/disk" gives /b/disk.
        place = place.parent_path() / std::filesystem::read_symlink(place, problem);
    }
    return QFile::decodeName(place.c_str());
}

// A name that the drive won't take would else come to light when everything is written.
static QString draftOf(const QString& path, const QString& shown) {
    struct stat file;
    // Any other failure passes: a file that doesn't exist yet is an ordinary case.
    if (::lstat(QFile::encodeName(path).constData(), &file) != 0 && errno == ENAMETOOLONG)
        throw Files::Error(shown, systemError());
    return fittingName(QFileInfo(path).fileName(), QStringLiteral(".unfinished-XXXXXX"));
}

NewFile::NewFile(const QString& path, const QString& draftName) : NewFile(Descriptor(), placeOf(path), draftName) {}

// The private constructor takes a reference, so folder.get() still reads the number before the
// descriptor is moved.
NewFile::NewFile(Descriptor folder, const QString& name)
    : NewFile(std::move(folder), QStringLiteral("/proc/self/fd/%1/%2").arg(folder.get()).arg(name), {}) {}

NewFile::NewFile(Descriptor&& folder, const QString& path, const QString& draftName)
    : m_folder(std::move(folder))
    , m_path(path) {
    m_file.setFileTemplate(QFileInfo(m_path).absolutePath() + u'/' +
                           (draftName.isEmpty() ? draftOf(m_path, this->path()) : draftName));
    if (!m_file.open()) throw Files::Error(this->path(), systemError(m_file.errorString()));
    m_writeback.emplace(descriptor());
}

QString NewFile::path() const {
    // For /proc/self/fd/7/disk this looks up where descriptor 7 leads and adds "/disk".
    const QFileInfo file(m_path);
    return m_folder ? QFile::symLinkTarget(file.path()) + u'/' + file.fileName() : m_path;
}

void NewFile::setPermissions(QFileDevice::Permissions permissions) {
    if (!m_file.setPermissions(permissions)) throw Files::Error(path(), systemError(m_file.errorString()));
}

void NewFile::append(const char* bytes, qint64 size) {
    while (size > 0) {
        const ssize_t written = ::write(descriptor(), bytes, size_t(size));
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) throw Files::Error(path(), systemError());
        // The offset is where this piece began, so m_size grows only afterwards. A write may take
        // fewer bytes than asked; the loop goes on with the rest.
        m_writeback->wrote(m_size, written);
        m_size += written;
        bytes += written;
        size -= written;
    }
}

void NewFile::sync() {
    if (::fsync(descriptor()) != 0) throw Files::Error(path(), systemError());
}

void NewFile::commit() {
    const QString name = m_file.fileName(); // a file without a name gets one here
    if (name.isEmpty() || ::rename(QFile::encodeName(name).constData(), QFile::encodeName(m_path).constData()) != 0)
        throw Files::Error(path(), name.isEmpty() ? systemError(m_file.errorString()) : systemError());
    // Only after the rename: if that fails, the draft is still removed with this object.
    m_file.setAutoRemove(false);
    syncFolder(QFileInfo(m_path).absolutePath());
}

void NewFile::becomes(const QByteArray& whole, QFileDevice::Permissions permissions) {
    setPermissions(permissions);
    append(whole.constData(), whole.size());
    // Before the rename, or a power cut could leave the name on a file whose contents never
    // reached the disk.
    sync();
    commit();
}

void syncFile(const QString& path) {
    const Descriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC));
    if (!file || ::fsync(file.get()) != 0) throw Files::Error(path, systemError());
}

void syncFolder(const QString& path) {
    const Descriptor folder(::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder) ::fsync(folder.get());
}

} // namespace Platform

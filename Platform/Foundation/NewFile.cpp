#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <fcntl.h>
#include <unistd.h>

namespace Platform {

NewFile::NewFile(const QString& path, const QString& draftName)
    : m_path(QFileInfo(path).isSymLink() ? QFileInfo(path).symLinkTarget() : path) { // a disk may be on another drive
    const QFileInfo file(m_path);
    m_file.setFileTemplate(file.absolutePath() + u'/' +
                           (draftName.isEmpty() ? file.fileName() + QStringLiteral(".unfinished-XXXXXX") : draftName));
    if (!m_file.open()) throw Files::Error(path, m_file.errorString());
    m_writeback.emplace(descriptor());
}

void NewFile::setPermissions(QFileDevice::Permissions permissions) {
    if (!m_file.setPermissions(permissions)) throw Files::Error(m_path, m_file.errorString());
}

void NewFile::append(const char* bytes, qint64 size) {
    while (size > 0) {
        const ssize_t written = ::write(descriptor(), bytes, size_t(size));
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) throw Files::Error(m_path, qt_error_string());
        m_writeback->wrote(m_size, written);
        m_size += written;
        bytes += written;
        size -= written;
    }
}

void NewFile::sync() {
    if (::fsync(descriptor()) != 0) throw Files::Error(m_path, qt_error_string());
}

void NewFile::commit() {
    const QString name = m_file.fileName(); // a file without a name gets one here
    if (name.isEmpty() || ::rename(QFile::encodeName(name).constData(), QFile::encodeName(m_path).constData()) != 0)
        throw Files::Error(m_path, name.isEmpty() ? m_file.errorString() : qt_error_string());
    m_file.setAutoRemove(false);
    syncFolder(QFileInfo(m_path).absolutePath());
}

void syncFile(const QString& path) {
    const Descriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC));
    if (!file || ::fsync(file.get()) != 0) throw Files::Error(path, qt_error_string());
}

void syncFolder(const QString& path) {
    const Descriptor folder(::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder) ::fsync(folder.get());
}

} // namespace Platform

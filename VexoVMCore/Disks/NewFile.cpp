#include "VexoVMCore/Disks/NewFile.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include <QFileInfo>
#include <fcntl.h>
#include <unistd.h>

using Platform::Files::Error;

NewFile::NewFile(const QString& path)
    : m_path(QFileInfo(path).isSymLink() ? QFileInfo(path).symLinkTarget() : path) { // a disk may be on another drive
    const QString folder = QFileInfo(m_path).absolutePath();
    Platform::Files::makeFolder(folder);
    m_file.setFileTemplate(folder + u'/' + Unrecorded::unfinishedName());
    if (!m_file.open()) throw Error(path, m_file.errorString());
    m_writeback.emplace(descriptor());
}

void NewFile::append(const char* bytes, qint64 size) {
    while (size > 0) {
        const ssize_t written = ::write(descriptor(), bytes, size_t(size));
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) throw Error(m_path, qt_error_string());
        m_writeback->wrote(m_size, written);
        m_size += written;
        bytes += written;
        size -= written;
    }
}

void NewFile::sync() {
    if (::fsync(descriptor()) != 0) throw Error(m_path, qt_error_string());
}

void NewFile::commit() {
    const QString name = m_file.fileName(); // a file without a name gets one here
    if (name.isEmpty() || ::rename(QFile::encodeName(name).constData(), QFile::encodeName(m_path).constData()) != 0)
        throw Error(m_path, name.isEmpty() ? m_file.errorString() : qt_error_string());
    m_file.setAutoRemove(false);
    syncFolder(QFileInfo(m_path).absolutePath());
}

void syncFile(const QString& path) {
    const Platform::Descriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC));
    if (!file || ::fsync(file.get()) != 0) throw Error(path, qt_error_string());
}

void syncFolder(const QString& path) {
    const Platform::Descriptor folder(::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder) ::fsync(folder.get());
}

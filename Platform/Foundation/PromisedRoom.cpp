#include "Platform/Foundation/PromisedRoom.h"
#include "Platform/Foundation/Descriptor.h"
#include <QFile>
#include <QFileInfo>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <sys/statvfs.h>

namespace Platform {

static std::mutex mutex;
static std::map<dev_t, qint64>& promises() {
    static auto& all = *new std::map<dev_t, qint64>; // threads that write may outlast static objects
    return all;
}

static Descriptor opened(const QString& folder) {
    return Descriptor(::open(QFile::encodeName(folder).constData(), O_PATH | O_CLOEXEC));
}

static std::optional<qint64> freeBytes(int descriptor) {
    struct statvfs drive;
    // Some drives in the network, and some that a program serves, have no size to tell.
    if (::fstatvfs(descriptor, &drive) != 0 || drive.f_blocks == 0) return {};
    return qint64(drive.f_bavail * drive.f_frsize);
}

static QString folderOf(int descriptor) {
    const QString path = QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(descriptor));
    return QFileInfo(path).isDir() ? path : QFileInfo(path).path();
}

PromisedRoom::PromisedRoom(int descriptor, qint64 bytes, qint64 reserve) {
    struct stat info;
    const std::lock_guard lock(mutex);
    const auto free = freeBytes(descriptor);
    if (!free || ::fstat(descriptor, &info) != 0) return;
    qint64& promised = promises()[info.st_dev];
    if (*free - promised < bytes + reserve) throw NoRoom(folderOf(descriptor), bytes, *free - promised);
    promised += bytes;
    m_drive = info.st_dev;
    m_bytes = bytes;
}

PromisedRoom::PromisedRoom(const QString& folder, qint64 bytes, qint64 reserve)
    : PromisedRoom(opened(folder).get(), bytes, reserve) {}

void PromisedRoom::extend(int descriptor, qint64 bytes) {
    constexpr qint64 piece = 64 << 20;
    if (bytes > m_bytes) *this = PromisedRoom(descriptor, bytes + piece, piece);
}

void PromisedRoom::wrote(qint64 bytes) {
    bytes = qMin(bytes, m_bytes);
    if (bytes <= 0) return;
    const std::lock_guard lock(mutex);
    promises()[m_drive] -= bytes;
    m_bytes -= bytes;
}

std::optional<qint64> PromisedRoom::left(const QString& folder) {
    const Descriptor drive = opened(folder);
    struct stat info;
    const std::lock_guard lock(mutex);
    const auto free = freeBytes(drive.get());
    if (!free || ::fstat(drive.get(), &info) != 0) return {};
    return *free - promises()[info.st_dev];
}

} // namespace Platform

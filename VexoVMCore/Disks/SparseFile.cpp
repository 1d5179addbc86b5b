#include "VexoVMCore/Disks/SparseFile.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Foundation/Writeback.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include <QFileInfo>
#include <cstring>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

namespace SparseFile {

Size size(const QString& path) {
    struct stat info;
    if (::stat(QFile::encodeName(path).constData(), &info) != 0) return {};
    return {info.st_size, info.st_blocks * 512};
}

void forEachRegion(int descriptor, qint64 size, const std::function<void(qint64, qint64, bool)>& region) {
    for (qint64 position = 0; position < size;) {
        qint64 data = ::lseek(descriptor, position, SEEK_DATA);
        if (data < 0 && errno != ENXIO) data = position; // no such question here: all of it is data
        if (data < 0 || data > size) data = size;
        if (data > position) region(position, data, false);
        if (data == size) return;
        qint64 hole = ::lseek(descriptor, data, SEEK_HOLE);
        if (hole <= data || hole > size) hole = size;
        region(data, hole, true);
        position = hole;
    }
}

void release(int descriptor, qint64 from, qint64 to) {
    // Where the file system can't, the blocks just stay allocated.
    if (from < to) (void)!::fallocate(descriptor, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, from, to - from);
}

static bool writeAt(int descriptor, const char* bytes, qint64 size, qint64 position) {
    while (size > 0) {
        const ssize_t written = ::pwrite(descriptor, bytes, size_t(size), position);
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        bytes += written;
        size -= written;
        position += written;
    }
    return true;
}

bool isZero(const char* bytes, qint64 size) {
    return size == 0 || (bytes[0] == 0 && std::memcmp(bytes, bytes + 1, size_t(size - 1)) == 0);
}

bool write(int descriptor, const char* bytes, qint64 size, qint64 position) {
    constexpr qint64 block = 64 * 1024;
    for (qint64 end = position + size; position < end;) {
        const qint64 part = qMin(end - position, block - position % block);
        if (!isZero(bytes, part) && !writeAt(descriptor, bytes, part, position)) return false;
        bytes += part;
        position += part;
    }
    return true;
}

static struct stat statusOf(int file) {
    struct stat info;
    if (::fstat(file, &info) != 0) throw VMDiskError::cloneFailed(Platform::systemError());
    return info;
}

bool knowsHoles(int emptyFile) {
    struct stat info;
    return ::ftruncate(emptyFile, 1 << 20) == 0 && ::fstat(emptyFile, &info) == 0 && info.st_blocks == 0;
}

// Not every file system tells its holes, and a guest may have filled its disk with zeros.
static void forEachPiece(int file, const std::function<void(qint64 position, const char* bytes, qint64 size)>& piece) {
    std::vector<char> buffer(256 * 1024);
    forEachRegion(file, statusOf(file).st_size, [&](qint64 position, qint64 end, bool isData) {
        while (isData && position < end) {
            const ssize_t count =
                ::pread(file, buffer.data(), size_t(qMin<qint64>(buffer.size(), end - position)), position);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) throw VMDiskError::cloneFailed(Platform::systemError());
            if (count == 0)
                throw VMDiskError::cloneFailed(
                    vexoText("The file became shorter meanwhile.", "Dosya bu arada kısaldı."));
            piece(position, buffer.data(), count);
            position += count;
        }
    });
}

static qint64 withoutZeros(int file, const VMDiskWork& work) {
    qint64 size = 0;
    forEachPiece(file, [&](qint64, const char* bytes, qint64 count) {
        if (work.stop.stop_requested()) throw VMDiskWorkStopped();
        if (!isZero(bytes, count)) size += count;
    });
    return size;
}

// Of what a copy takes. Reading all of the original takes long, so only where it else wouldn't fit.
static Platform::PromisedRoom promiseRoom(int from, int to, const VMDiskWork& work) {
    const struct stat info = statusOf(from);
    const qint64 allocated = info.st_blocks * 512;
    const bool isSparse = knowsHoles(to);
    try {
        return {to, isSparse ? allocated : info.st_size, work.reserve};
    } catch (const Platform::NoRoom&) {
        if (!isSparse || allocated < info.st_size) throw;
        return {to, withoutZeros(from, work), work.reserve};
    }
}

std::optional<Platform::PromisedRoom> shareOrPromiseRoom(int from, int to, const VMDiskWork& work) try {
    if (::ioctl(to, FICLONE, from) == 0) return {};
    Platform::PromisedRoom room = promiseRoom(from, to, work);
    room.isFilledThrough(to);
    if (::ftruncate(to, statusOf(from).st_size) != 0) throw VMDiskError::cloneFailed(Platform::systemError());
    return room;
} catch (const Platform::NoRoom& error) {
    if (error.left < error.needed) throw VMDiskError::cloneFailed(error.text());
    throw VMDiskError::cloneFailed(vexoText("It would leave less than {0} GB on the drive.",
                                            "Sürücüde {0} GB'tan az yer kalırdı.", {work.reserve >> 30}));
}

// Has the drive read what comes next while the copy writes what came before.
class ReadAhead {
public:
    explicit ReadAhead(int descriptor) : m_descriptor(descriptor) {}

    void consumed(qint64 bytes) {
        constexpr qint64 most = 16 << 20, piece = 1 << 20;
        m_ahead -= bytes;
        while (m_ahead < most) {
            if (m_next == m_end) {
                m_next = ::lseek(m_descriptor, m_end, SEEK_DATA);
                m_end = ::lseek(m_descriptor, m_next, SEEK_HOLE);
                if (m_next < 0 || m_end <= m_next) { // that was the last
                    m_ahead = std::numeric_limits<qint64>::max();
                    return;
                }
            }
            const qint64 size = qMin(m_end - m_next, piece);
            ::posix_fadvise(m_descriptor, m_next, size, POSIX_FADV_WILLNEED);
            m_next += size;
            m_ahead += size;
        }
    }

private:
    const int m_descriptor;
    qint64 m_next = 0, m_end = 0, m_ahead = 0;
};

void fill(int from, int to, VMDiskMeter& meter) {
    const struct stat info = statusOf(from);
    const bool isFull = info.st_blocks * 512 >= info.st_size;
    ReadAhead ahead(from);
    ahead.consumed(0);
    Platform::Writeback writeback(to);
    forEachPiece(from, [&](qint64 position, const char* bytes, qint64 count) {
        ahead.consumed(count);
        const bool isHole = isZero(bytes, count);
        if (!isHole) {
            if (!write(to, bytes, count, position)) throw VMDiskError::cloneFailed(Platform::systemError());
            writeback.wrote(position, count);
        }
        meter.advance(isHole && !isFull ? 0 : count); // what the original takes has no zeros in it either
    });
}

static void syncUnlessStopped(Platform::NewFile& file, const VMDiskWork& work) {
    file.sync();
    if (work.stop.stop_requested()) throw VMDiskWorkStopped();
    if (work.mustGoOn) work.mustGoOn();
}

void finish(Platform::NewFile& file, const VMDiskWork& work) {
    syncUnlessStopped(file, work);
    file.commit();
}

} // namespace SparseFile

void FileCopies::add(const QString& from, const QString& to) { m_copies.push_back({from, to}); }

bool FileCopies::addIfPresent(const QString& from, const QString& to) {
    const bool present = Platform::hasFile(from);
    if (present) add(from, to);
    return present;
}

void FileCopies::open(const VMDiskWork& work) {
    for (const Copy& copy : m_copies)
        if (!OwnFiles::exists(copy.from)) throw VMDiskError::sourceDiskMissing(copy.from);
    for (Copy& copy : m_copies) {
        if (copy.file) continue;
        copy.original = OwnFiles::open(copy.from, O_RDONLY | O_NONBLOCK);
        if (!copy.original) throw VMDiskError::cloneFailed(Platform::systemError());
        Platform::Files::makeFolder(QFileInfo(copy.to).absolutePath());
        copy.file = std::make_unique<Platform::NewFile>(copy.to, Unrecorded::unfinishedName());
        copy.room = SparseFile::shareOrPromiseRoom(copy.original.get(), copy.file->descriptor(), work);
    }
}

void FileCopies::copy(const VMDiskWork& work) {
    open(work);
    qint64 total = 0;
    for (const Copy& copy : m_copies) total += SparseFile::statusOf(copy.original.get()).st_blocks * 512;
    VMDiskMeter meter(work, total);
    for (Copy& copy : m_copies) {
        const struct stat original = SparseFile::statusOf(copy.original.get());
        copy.room ? SparseFile::fill(copy.original.get(), copy.file->descriptor(), meter)
                  : meter.advance(original.st_blocks * 512);
        // A saved memory knows its disks by their times, also where they are copied together.
        const timespec times[] = {original.st_atim, original.st_mtim};
        ::futimens(copy.file->descriptor(), times);
        // Two users of a computer share a machine by its files' rights: what replaces one keeps them.
        if (const Platform::Descriptor replaced = OwnFiles::open(copy.to, O_RDONLY | O_NONBLOCK))
            ::fchmod(copy.file->descriptor(), SparseFile::statusOf(replaced.get()).st_mode & 0777);
    }
}

void FileCopies::keep(const VMDiskWork& work) {
    copy(work);
    for (Copy& copy : m_copies) SparseFile::syncUnlessStopped(*copy.file, work);
}

void FileCopies::commit() {
    for (Copy& copy : m_copies) copy.file->commit();
}

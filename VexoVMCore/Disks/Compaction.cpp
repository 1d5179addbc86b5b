#include "VexoVMCore/Disks/Compaction.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include <QFileInfo>
#include <fcntl.h>
#include <sys/stat.h>

namespace DiskAndAPFSSnapshotEngine {

DiskCompactionResult compactSparseRawDisk(const VMMachineClaim& claim, const QString& path, const VMDiskWork& work) {
    claim.mustCover(path);
    if (!OwnFiles::exists(path)) throw VMDiskError::sourceDiskMissing(path);
    const SparseFile::Size before = SparseFile::size(path);
    const Platform::Descriptor file = OwnFiles::open(path, O_RDWR);
    struct stat info;
    if (!file || ::fstat(file.get(), &info) != 0) throw VMDiskError::sparseCreationFailed(Platform::systemError());

    VMMachineClaim::keepOtherGuestsOut(file.get()); // what they wrote into a row of zeros would be lost

    constexpr qint64 chunk = 1 << 20;
    const qint64 alignment = qMax<qint64>(info.st_blksize, 4096);
    const auto release = [&](qint64 from, qint64 to) {
        SparseFile::release(file.get(), (from + alignment - 1) / alignment * alignment, to / alignment * alignment);
    };
    const auto stopped = [&] { return work.stop.stop_requested() || claim.giveWay().stop_requested(); };
    const VMDiskWork reported{.progress = work.progress}; // what is done when it stops is worth keeping
    VMDiskMeter meter(reported, before.allocated);
    std::vector<char> buffer(chunk);
    SparseFile::forEachRegion(file.get(), before.logical, [&](qint64 from, qint64 to, bool isData) {
        if (stopped()) return;
        // What is allocated but was never written reads as a hole, and holds its blocks all the same.
        if (!isData) return release(from, to);
        qint64 position = from, zeros = from;
        while (position < to && !stopped()) {
            const ssize_t count = ::pread(file.get(), buffer.data(), size_t(qMin(chunk, to - position)), position);
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0) break;
            if (!SparseFile::isZero(buffer.data(), count)) {
                release(zeros, position);
                zeros = position + count;
            }
            ::posix_fadvise(file.get(), position, count, POSIX_FADV_DONTNEED);
            position += count;
            meter.advance(count);
        }
        release(zeros, position);
    });
    if (!stopped()) ::fsync(file.get());
    return {before.logical, before.allocated, SparseFile::size(path).allocated, stopped()};
}

} // namespace DiskAndAPFSSnapshotEngine

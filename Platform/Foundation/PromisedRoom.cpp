/*
 * Keeps count of promised bytes for each drive, so that writers running side by side can't rely on
 * the same free space. A new promise enters its drive's set empty, then asks for its bytes: what
 * the system reports as free, less what the promises in the set still hold, must cover them and
 * the reserve, or NoRoom is thrown. Written bytes leave the promise, since the system counts them
 * as used, and its end gives back the rest. The drive's mutex guards the set and the amounts in
 * it.
 */
#include "Platform/Foundation/PromisedRoom.h"
#include "Platform/Foundation/Descriptor.h"
#include <QFile>
#include <QFileInfo>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <set>
#include <sys/stat.h>
#include <sys/statvfs.h>

namespace Platform {

// The system tells the path behind the descriptor. For a file /data/.new/a the answer is /data.
static QString folderOf(int descriptor) {
    const QString path = QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(descriptor));
    const QString folder = QFileInfo(path).isDir() ? path : QFileInfo(path).path();
    return folder.section(QStringLiteral("/."), 0, 0); // nobody knows a hidden one, in which something is made
}

// The subvolumes of a Btrfs drive have numbers of their own and share its room: what is mounted has one number.
static QByteArray driveOf(int descriptor) {
    struct statx info;
    if (::statx(descriptor, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, STATX_MNT_ID, &info) != 0) return {};
    QFile mounts(QStringLiteral("/proc/self/mountinfo"));
    // The space keeps mount 3 from matching the line of mount 36. In "36 35 0:31 / /home" the
    // third field, 0:31, names the drive.
    const QByteArray id = QByteArray::number(quint64(info.stx_mnt_id)) + ' ';
    const QList<QByteArray> lines = mounts.open(QFile::ReadOnly) ? mounts.readAll().split('\n') : QList<QByteArray>();
    for (const QByteArray& line : lines)
        if (line.startsWith(id)) return line.split(' ').value(2);
    return QByteArray::number(info.stx_dev_major) + ':' + QByteArray::number(info.stx_dev_minor);
}

struct PromisedRoom::Drive {
    std::mutex mutex;
    std::set<Promise*> promises;

    static Drive* of(int descriptor, When when = When::now) {
        static std::mutex mutex;
        static auto& all = *new std::map<std::pair<QByteArray, When>, Drive>; // threads may outlast static objects
        // Asked before the lock is taken, so that a drive that is slow to answer doesn't hold up
        // those who need another.
        const QByteArray drive = driveOf(descriptor);
        if (drive.isEmpty()) return nullptr;
        const std::lock_guard lock(mutex);
        return &all[{drive, when}];
    }
    std::optional<qint64> left(int descriptor) const; // with the mutex locked
};

// A drive of 1 GiB keeps 64 MiB for others; from 4 GiB on it is 256 MiB.
static qint64 partForOthers(int descriptor) {
    constexpr qint64 most = 256 << 20;
    struct statvfs drive {};
    return ::fstatvfs(descriptor, &drive) == 0 ? qMin(qint64(drive.f_blocks * drive.f_frsize) / 16, most) : 0;
}

struct PromisedRoom::Promise {
    Drive& drive;
    const Descriptor place;
    const qint64 reserve;
    qint64 bytes = 0;
    Descriptor file = {}; // that another program fills
    qint64 taken = 0;     // by it, as far as it was counted

    Promise(Drive& drive, int place, qint64 reserve)
        : drive(drive)
        , place(::fcntl(place, F_DUPFD_CLOEXEC, 0))
        , reserve(reserve) {
        const std::lock_guard lock(drive.mutex);
        drive.promises.insert(this);
    }
    Promise(const Promise&) = delete;
    ~Promise() {
        const std::lock_guard lock(drive.mutex);
        drive.promises.erase(this);
    }

    // These with the mutex locked.
    void extend(qint64 more, qint64 ahead = 0) {
        // What this promise holds is deducted already, so `more` comes on top. `ahead` is taken
        // only as far as it fits: with 80 left, 10 kept, 30 more and 64 ahead, 70 are added.
        const auto left = drive.left(place.get());
        const qint64 kept = reserve == someForOthers ? partForOthers(place.get()) : reserve;
        if (left && *left < more + kept) throw NoRoom(folderOf(place.get()), more, *left);
        bytes += left ? qMin(more + ahead, *left - kept) : more + ahead;
    }
    void wrote(qint64 written) { bytes = qMax(bytes - written, 0); }
    void lookAtFile() {
        struct stat info;
        if (!file || ::fstat(file.get(), &info) != 0) return;
        const qint64 now = info.st_blocks * 512;
        // Only the growth since the last look counts. A file that shrank gives a negative number,
        // and the promise grows again.
        wrote(now - std::exchange(taken, now));
    }
};

std::optional<qint64> PromisedRoom::Drive::left(int descriptor) const {
    struct statvfs drive;
    // Some drives in the network, and some that a program serves, have no size to tell.
    if (::fstatvfs(descriptor, &drive) != 0 || drive.f_blocks == 0) return {};
    qint64 left = qint64(drive.f_bavail * drive.f_frsize);
    for (Promise* promise : promises) {
        // Without this look, what another program has written would be deducted twice: as used on
        // the drive, and as still promised.
        promise->lookAtFile();
        left -= promise->bytes;
    }
    return left;
}

static Descriptor opened(const QString& folder) {
    return Descriptor(::open(QFile::encodeName(folder).constData(), O_PATH | O_CLOEXEC));
}

PromisedRoom::PromisedRoom(Drive* drive, int place, qint64 bytes, qint64 reserve) {
    if (!drive) return;
    auto promise = std::make_unique<Promise>(*drive, place, reserve);
    {
        // When extend() throws, this lock is released before `promise` is destroyed, whose
        // destructor takes the same mutex.
        const std::lock_guard lock(drive->mutex);
        promise->extend(bytes);
    }
    m_promise = std::move(promise);
}

PromisedRoom::PromisedRoom(int descriptor, qint64 bytes, qint64 reserve)
    : PromisedRoom(Drive::of(descriptor), descriptor, bytes, reserve) {}
PromisedRoom::PromisedRoom(const QString& folder, qint64 bytes, qint64 reserve)
    : PromisedRoom(opened(folder).get(), bytes, reserve) {}
PromisedRoom::PromisedRoom(const QString& folder, qint64 bytes, When when) {
    const Descriptor place = opened(folder);
    *this = PromisedRoom(Drive::of(place.get(), when), place.get(), bytes, 0);
}
PromisedRoom::PromisedRoom() = default;
PromisedRoom::PromisedRoom(PromisedRoom&&) noexcept = default;
PromisedRoom& PromisedRoom::operator=(PromisedRoom&&) noexcept = default;
PromisedRoom::~PromisedRoom() = default;

// The first call makes an empty promise that keeps 64 MiB for others. Asking for a piece ahead
// spares most writes a look at the drive: the first write of 1 MiB gets 65 where there is room,
// which lasts for 64 more such writes.
void PromisedRoom::extend(int descriptor, qint64 bytes) {
    constexpr qint64 piece = 64 << 20;
    if (!m_promise) *this = PromisedRoom(descriptor, 0, piece);
    if (!m_promise) return;
    const std::lock_guard lock(m_promise->drive.mutex);
    const qint64 missing = bytes - m_promise->bytes;
    if (missing > 0) m_promise->extend(missing, piece);
}

void PromisedRoom::wrote(qint64 bytes) {
    if (!m_promise) return;
    const std::lock_guard lock(m_promise->drive.mutex);
    m_promise->wrote(bytes);
}

void PromisedRoom::isFilledThrough(int file) {
    if (!m_promise) return;
    const std::lock_guard lock(m_promise->drive.mutex);
    struct stat info;
    if (::fstat(file, &info) != 0) return;
    m_promise->file = Descriptor(::fcntl(file, F_DUPFD_CLOEXEC, 0));
    // What the file takes up already is the starting point, so only later growth is deducted.
    m_promise->taken = info.st_blocks * 512;
}

void PromisedRoom::leavesFiles(const QString& folder) {
    constexpr fsfilcnt_t enough = 100'000; // for others to go on saving
    const Descriptor place = opened(folder);
    struct statvfs drive {};
    // Of 800,000 files in all, 50,000 must be free. A drive that reports 0 in all passes.
    if (::fstatvfs(place.get(), &drive) == 0 && drive.f_favail < qMin(drive.f_files / 16, enough))
        throw NoRoom(folderOf(place.get()), 0, 0);
}

std::optional<qint64> PromisedRoom::left(const QString& folder) {
    const Descriptor place = opened(folder);
    Drive* const drive = Drive::of(place.get());
    if (!drive) return {};
    const std::lock_guard lock(drive->mutex);
    return drive->left(place.get());
}

} // namespace Platform

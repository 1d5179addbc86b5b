/*
 * Copies a folder's regular files and subfolders into a new temporary directory under the storage
 * root, for QEMU to present as a disk. folderForGuest opens both ends once, and copyOwnFiles then
 * works down from those descriptors, so a path that changes meanwhile can't lead the copy
 * elsewhere. One Room goes by reference through the recursion and carries what is left of the
 * budget, along with the stop token. A trial read by qemu-img comes last, since it needs the
 * finished copy.
 */
#include "VexoVMCore/Runtime/FolderForGuest.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NamesIn.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include <QDirIterator>
#include <QHash>
#include <QRegularExpression>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

using Platform::Descriptor;
using namespace Qt::StringLiterals;

namespace {

[[noreturn]] void tooLarge(const QString& folder) {
    throw Platform::Error(vexoText("{0} is too large to share", "{0} paylaşılamayacak kadar büyük", {folder}));
}

// What is left for further files and folders.
struct Room {
    QString folder;
    // 504 MiB, that is 528,482,304 bytes. The shift is computed as an int, which 2048 << 20 would
    // overflow.
    qint64 bytes = 504 << 20;
    int entries = 50'000;
    int levels = 64;
    std::stop_token stop;
    // Charges one file or folder before it is made. The 50,000th entry brings entries to 0 and
    // passes, the next one throws. The stop token is looked at here, so a stop takes effect
    // between two files, not within one.
    void take(qint64 size) {
        if (stop.stop_requested()) throw Platform::Error(QStringLiteral("The machine was stopped."));
        bytes -= size;
        if (bytes < 0 || --entries < 0 || levels < 0) tooLarge(folder);
    }
    // Has to follow the system call directly, before another call changes errno.
    void mustWork(bool works) const {
        if (!works) throw Platform::Files::Error(folder, Platform::systemError());
    }
};

} // namespace

// Where the file system can't share the blocks, the bytes are copied. The loop is needed because
// sendfile may move fewer than asked for, and a count of 0 means that the file has become shorter
// than size.
static void copyContents(const Descriptor& from, const Descriptor& to, qint64 size, const Room& room) {
    if (::ioctl(to.get(), FICLONE, from.get()) == 0) return;
    while (size > 0) { // and no more, though it may grow
        const ssize_t count = ::sendfile(to.get(), from.get(), nullptr, size_t(size));
        room.mustWork(count >= 0);
        if (count == 0) return;
        size -= count;
    }
}

static Descriptor makeFolder(const Descriptor& in, const QByteArray& name, const Room& room) {
    room.mustWork(::mkdirat(in.get(), name.constData(), 0700) == 0);
    return Descriptor(::openat(in.get(), name.constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// Names are UTF-8 there, no two differ in their case only, and Windows opens none with certain characters.
static QByteArray nameOnDisk(const QByteArray& name, QHash<QString, int>& taken) {
    // Control characters, the reserved ones, and a dot or space at the end each become an
    // underscore: "a:b." turns into "a_b_".
    static const QRegularExpression unknown(uR"([\x01-\x1f\\:*?"<>|]|[. ]$)"_s);
    const QString plain = QString::fromUtf8(name).replace(unknown, u"_"_s);
    // After "readme", the name "README" becomes "2-README" and "Readme" becomes "3-Readme". The
    // count is kept under the plain name, so numbers already tried aren't tried again, and a
    // number in front leaves the file's extension as it is.
    QString free = plain;
    while (taken.contains(free.toCaseFolded())) free = u"%1-%2"_s.arg(++taken[plain.toCaseFolded()]).arg(plain);
    taken.insert(free.toCaseFolded(), 1); // the last number that was tried with it
    return free.toUtf8();
}

static void copyOwnFiles(const Descriptor& from, const Descriptor& to, Room& room) {
    QHash<QString, int> taken;
    for (const QByteArray& name : Platform::namesIn(from.get())) {
        // Opened first and looked at then: a name may lead elsewhere a moment later.
        const Descriptor file(
            ::openat(from.get(), name.constData(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
        struct stat status {};
        if (!file || ::fstat(file.get(), &status) != 0) continue; // a link, gone, or not for the user to read
        // Pipes and devices drop out here. O_NONBLOCK has kept the opening of a pipe without a
        // writer from waiting.
        if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) continue;
        const QByteArray copyName = nameOnDisk(name, taken);
        if (S_ISREG(status.st_mode)) {
            room.take(status.st_size);
            const Descriptor copy(
                ::openat(to.get(), copyName.constData(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
            room.mustWork(bool(copy));
            copyContents(file, copy, status.st_size, room);
            // Set after the contents, as writing would change the time again.
            const timespec times[] = {status.st_mtim, status.st_mtim};
            ::futimens(copy.get(), times);
        } else {
            // Counts depth, not folders: it is given back after the subfolder, so siblings don't
            // add up. The 65th level below the top brings it to -1, and take throws.
            --room.levels;
            room.take(0);
            copyOwnFiles(file, makeFolder(to, copyName, room), room);
            ++room.levels;
        }
    }
}

// Such a disk's first folder takes 512 entries: one for each name, and one more for every 13 of its characters.
static bool fitsFirstFolder(const Descriptor& folder) {
    // A name of 9 characters takes 2 entries, one of 14 takes 3. With the 1 counted at the start,
    // 255 names of up to 13 characters make 511 and fit, while 256 make 513 and don't.
    int entries = 1;
    const QString path = u"/proc/self/fd/%1"_s.arg(folder.get());
    for (QDirIterator names(path, QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot); names.hasNext();) {
        names.next();
        entries += 1 + int(names.fileName().size() + 12) / 13;
    }
    return entries < 512;
}

// Names that begin alike cost QEMU minutes, in which it answers nobody.
static bool isReadQuickly(const QString& folder, const std::stop_token& stop) {
    const auto qemuImg = VexoBinaryLocator::locate(QStringLiteral("qemu-img"));
    if (!qemuImg) return true;
    // A comma separates options there, so one within the path is doubled.
    const QString disk = QStringLiteral("driver=vvfat,dir=") + QString(folder).replace(u","_s, u",,"_s);
    // Any exit code but 0 counts as not quick, be it from the 3 seconds running out or from
    // qemu-img refusing the folder.
    const QStringList arguments{u"3"_s, *qemuImg, u"info"_s, u"--image-opts"_s, disk}; // seconds
    const auto result = VexoProcessRunner::run(u"/usr/bin/timeout"_s, arguments, {.cancellation = stop});
    if (result.exitCode != 0) qWarning("%s", qUtf8Printable(result.stderrString().trimmed()));
    return result.exitCode == 0;
}

std::shared_ptr<QTemporaryDir> folderForGuest(const QString& folder, const QString& storageRoot,
                                              const std::stop_token& stop) {
    const auto copy = std::make_shared<QTemporaryDir>(storageRoot + u'/' + Unrecorded::unfinishedName());
    const auto open = [](const QString& path) {
        const Descriptor found = Platform::GuestGround::find(path);
        Descriptor descriptor(::openat(found.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!descriptor) throw Platform::Files::Error(path, Platform::systemError());
        return descriptor;
    };
    Room room{.folder = folder, .stop = stop};
    const Descriptor own = open(folder);
    Descriptor disk = open(copy->path());
    QHash<QString, int> taken;
    // With too many names for the first folder, everything goes into one subfolder named after the
    // shared folder, so that the first folder holds a single name.
    if (!fitsFirstFolder(own)) disk = makeFolder(disk, nameOnDisk(QDir(folder).dirName().toUtf8(), taken), room);
    copyOwnFiles(own, disk, room);
    if (!isReadQuickly(copy->path(), stop)) tooLarge(folder);
    return copy;
}

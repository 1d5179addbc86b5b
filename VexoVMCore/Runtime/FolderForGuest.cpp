#include "VexoVMCore/Runtime/FolderForGuest.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include <dirent.h>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>

using Platform::Descriptor;
using namespace Qt::StringLiterals;

namespace {

// What is left for further files and folders.
struct Room {
    qint64 bytes = 504 << 20;
    int entries = 50'000;
    int levels = 64;
    std::stop_token stop;
    void take(qint64 size) {
        if (stop.stop_requested()) throw Platform::Error(QStringLiteral("The machine was stopped."));
        bytes -= size;
        if (bytes < 0 || --entries < 0 || levels < 0) throw Platform::Error(QStringLiteral("The folder is too large."));
    }
};

} // namespace

static void copyContents(const Descriptor& from, const Descriptor& to, qint64 size) {
    if (::ioctl(to.get(), FICLONE, from.get()) == 0) return;
    while (size > 0) { // and no more, though it may grow
        const ssize_t count = ::sendfile(to.get(), from.get(), nullptr, size_t(size));
        if (count < 0) throw Platform::Error(Platform::systemError());
        if (count == 0) return;
        size -= count;
    }
}

static void copyOwnFiles(Descriptor from, const Descriptor& to, Room& room) {
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::fdopendir(from.release()), ::closedir);
    if (!folder) throw Platform::Error(Platform::systemError());
    while (const dirent* entry = ::readdir(folder.get())) {
        const QByteArray name = entry->d_name;
        if (name == "." || name == "..") continue;
        // Opened first and looked at then: a name may lead elsewhere a moment later.
        Descriptor file(::openat(::dirfd(folder.get()), name.constData(),
                                 O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
        struct stat status {};
        if (!file || ::fstat(file.get(), &status) != 0) continue; // a link, gone, or not for the user to read
        if (S_ISREG(status.st_mode)) {
            room.take(status.st_size);
            const Descriptor copy(
                ::openat(to.get(), name.constData(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
            if (!copy) throw Platform::Error(Platform::systemError());
            copyContents(file, copy, status.st_size);
            const timespec times[] = {status.st_mtim, status.st_mtim};
            ::futimens(copy.get(), times);
        } else if (S_ISDIR(status.st_mode)) {
            --room.levels;
            room.take(0);
            if (::mkdirat(to.get(), name.constData(), 0700) != 0) throw Platform::Error(Platform::systemError());
            copyOwnFiles(std::move(file),
                         Descriptor(::openat(to.get(), name.constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)), room);
            ++room.levels;
        }
    }
}

// Names that begin alike cost QEMU minutes, in which it answers nobody.
static void mustBeReadQuickly(const QString& folder, const std::stop_token& stop) {
    const auto qemuImg = VexoBinaryLocator::locate(QStringLiteral("qemu-img"));
    if (!qemuImg) return;
    const QString disk = QStringLiteral("driver=vvfat,dir=") + QString(folder).replace(u","_s, u",,"_s);
    const QStringList arguments{u"3"_s, *qemuImg, u"info"_s, u"--image-opts"_s, disk}; // seconds
    const auto result = VexoProcessRunner::run(u"/usr/bin/timeout"_s, arguments, {.cancellation = stop});
    if (result.exitCode != 0) throw Platform::Error(result.stderrString().trimmed());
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
    Room room{.stop = stop};
    copyOwnFiles(open(folder), open(copy->path()), room);
    mustBeReadQuickly(copy->path(), stop);
    return copy;
}

#include "Platform/Virtualization/GuestGround.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <fcntl.h>
#include <linux/openat2.h>
#include <mutex>
#include <set>
#include <sys/stat.h>
#include <sys/syscall.h>

namespace Platform::GuestGround {

namespace {

using Identity = std::pair<dev_t, ino_t>;

std::mutex lock;
QStringList known;

std::set<Identity> identities() {
    const QStringList folders = [] {
        const std::lock_guard guard(lock);
        return known;
    }();
    std::set<Identity> found;
    struct stat status {};
    for (const QString& folder : folders)
        if (::stat(QFile::encodeName(folder).constData(), &status) == 0) found.emplace(status.st_dev, status.st_ino);
    return found;
}

// Without O_DIRECTORY a drive that is mounted when needed would stay away.
Descriptor openNext(int folder, const QByteArray& name) {
    constexpr int flags = O_PATH | O_NOFOLLOW | O_CLOEXEC;
    Descriptor next(::openat(folder, name.constData(), flags | O_DIRECTORY));
    return next || errno != ENOTDIR ? std::move(next) : Descriptor(::openat(folder, name.constData(), flags));
}

} // namespace

void set(const QStringList& folders) {
    const std::lock_guard guard(lock);
    known = folders;
}

Descriptor find(const QString& path) {
    const auto opened = [&](Descriptor descriptor) {
        if (!descriptor) throw Files::Error(path, qt_error_string());
        return descriptor;
    };
    const auto root = [&] { return opened(Descriptor(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC))); };
    const std::set<Identity> ground = identities();
    Descriptor at = root();
    QByteArray left = QFile::encodeName(QFileInfo(path).absoluteFilePath());
    for (int links = 0;;) {
        while (left.startsWith('/')) left.remove(0, 1);
        if (left.isEmpty()) return at;
        struct stat status {};
        ::fstat(at.get(), &status);
        if (ground.contains({status.st_dev, status.st_ino})) {
            open_how how{.flags = O_PATH | O_CLOEXEC, .mode = 0, .resolve = RESOLVE_BENEATH | RESOLVE_NO_MAGICLINKS};
            Descriptor found(int(::syscall(SYS_openat2, at.get(), left.constData(), &how, sizeof how)));
            if (found || errno != EXDEV) return opened(std::move(found));
            throw Files::Error(path, translated("A link leads there out of a folder that guests can change. Choose the "
                                                "place itself, or remove the link."));
        }
        const qsizetype slash = left.indexOf('/'), end = slash < 0 ? left.size() : slash;
        Descriptor next = opened(openNext(at.get(), left.first(end)));
        ::fstat(next.get(), &status);
        left.remove(0, end);
        if (!S_ISLNK(status.st_mode)) {
            at = std::move(next);
            continue;
        }
        QByteArray target(PATH_MAX, Qt::Uninitialized);
        target.truncate(::readlinkat(next.get(), "", target.data(), size_t(target.size())));
        if (target.isEmpty() || ++links > 40) throw Files::Error(path, qt_error_string(ELOOP));
        if (target.startsWith('/')) at = root();
        left.prepend(target);
    }
}

QString Found::path() const { return QStringLiteral("/proc/%1/fd/%2").arg(::getpid()).arg(m_descriptor.get()); }

} // namespace Platform::GuestGround

#include "Platform/Virtualization/GuestGround.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <algorithm>
#include <fcntl.h>
#include <mutex>
#include <set>
#include <sys/stat.h>

namespace Platform::GuestGround {

namespace {

using Identity = std::pair<dev_t, ino_t>;

std::mutex lock;
QStringList known;

// Without O_DIRECTORY a drive that is mounted when needed would stay away.
Descriptor openNext(int folder, const QByteArray& name) {
    constexpr int flags = O_PATH | O_NOFOLLOW | O_CLOEXEC;
    Descriptor next(::openat(folder, name.constData(), flags | O_DIRECTORY));
    return next || errno != ENOTDIR ? std::move(next) : Descriptor(::openat(folder, name.constData(), flags));
}

Identity identityOf(const Descriptor& opened) {
    struct stat status {};
    ::fstat(opened.get(), &status);
    return {status.st_dev, status.st_ino};
}

QString pathOf(const Descriptor& opened) {
    return QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(opened.get()));
}

// In a guest's folder a link may lead on as long as it ends up there again.
Descriptor findWithin(const Descriptor& ground, const QByteArray& rest, const QString& path) {
    Descriptor found(::openat(ground.get(), rest.constData(), O_PATH | O_CLOEXEC));
    if (!found) throw Files::Error(path, qt_error_string());
    QString inside = pathOf(ground);
    if (!inside.endsWith(u'/')) inside += u'/'; // it may be the root
    if ((pathOf(found) + u'/').startsWith(inside)) return found;
    throw Files::Error(path, translated("A link leads there out of a folder that guests can change. Choose the place "
                                        "itself, or remove the link."));
}

Descriptor find(const QString& path, const std::set<Identity>& ground) {
    const auto opened = [&](Descriptor descriptor) {
        if (!descriptor) throw Files::Error(path, qt_error_string());
        return descriptor;
    };
    const auto root = [&] { return opened(Descriptor(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC))); };
    Descriptor at = root();
    QByteArray left = QFile::encodeName(QFileInfo(path).absoluteFilePath());
    for (int links = 0;;) {
        while (left.startsWith('/')) left.remove(0, 1);
        if (left.isEmpty()) return at;
        if (ground.contains(identityOf(at))) return findWithin(at, left, path);
        const qsizetype slash = left.indexOf('/'), end = slash < 0 ? left.size() : slash;
        Descriptor next = opened(openNext(at.get(), left.first(end)));
        left.remove(0, end);
        struct stat status {};
        ::fstat(next.get(), &status);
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

} // namespace

void set(const QStringList& folders) {
    const std::lock_guard guard(lock);
    known = folders;
    // The outer ones first: a guest may have put a link in the place of a folder within its own.
    std::ranges::sort(known, {}, &QString::size);
}

Descriptor find(const QString& path) {
    const QStringList folders = [] {
        const std::lock_guard guard(lock);
        return known;
    }();
    std::set<Identity> ground;
    for (const QString& folder : folders) try {
            ground.insert(identityOf(find(folder, ground)));
        } catch (const Files::Error&) { // it is away, or no guest's after all
        }
    return find(path, ground);
}

QString Found::path() const { return QStringLiteral("/proc/%1/fd/%2").arg(::getpid()).arg(m_descriptor.get()); }

} // namespace Platform::GuestGround

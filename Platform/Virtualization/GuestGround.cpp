#include "Platform/Virtualization/GuestGround.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <algorithm>
#include <fcntl.h>
#include <linux/openat2.h>
#include <mutex>
#include <set>
#include <sys/stat.h>
#include <sys/syscall.h>

namespace Platform::GuestGround {

namespace {

using Identity = std::pair<dev_t, ino_t>;
enum class Place { elsewhere, guestsFolder, inGuestsFolder };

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

constexpr long guestsMark = 190'473'621;

bool isGuestsLink(const struct stat& status) { // some drives keep times to 100 ns
    return S_ISLNK(status.st_mode) && status.st_mtim.tv_nsec / 100 == guestsMark / 100;
}

[[noreturn]] void refuseLink(const QString& path) {
    throw Files::Error(path, translated("A link leads there out of a folder that guests can change. Choose the place "
                                        "itself, or remove the link."));
}

// In a guest's folder a link may lead on as long as it ends up there again.
Descriptor findWithin(const Descriptor& ground, const QByteArray& rest, const QString& path) {
    Descriptor found(::openat(ground.get(), rest.constData(), O_PATH | O_CLOEXEC));
    if (!found) throw Files::Error(path, systemError());
    QString inside = pathOf(ground);
    if (!inside.endsWith(u'/')) inside += u'/'; // it may be the root
    if ((pathOf(found) + u'/').startsWith(inside)) return found;
    refuseLink(path);
}

Descriptor find(const QString& path, const std::set<Identity>& ground, Place& place) {
    const auto opened = [&](Descriptor descriptor) {
        if (!descriptor) throw Files::Error(path, systemError());
        return descriptor;
    };
    const auto root = [&] { return opened(Descriptor(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC))); };
    Descriptor at = root();
    QByteArray left = QFile::encodeName(QFileInfo(path).absoluteFilePath());
    for (int links = 0;;) {
        while (left.startsWith('/')) left.remove(0, 1);
        const bool isGuests = ground.contains(identityOf(at));
        place = !isGuests ? Place::elsewhere : left.isEmpty() ? Place::guestsFolder : Place::inGuestsFolder;
        if (left.isEmpty()) return at;
        if (isGuests) return findWithin(at, left, path);
        const qsizetype slash = left.indexOf('/'), end = slash < 0 ? left.size() : slash;
        Descriptor next = opened(openNext(at.get(), left.first(end)));
        left.remove(0, end);
        struct stat status {};
        ::fstat(next.get(), &status);
        if (isGuestsLink(status)) {
            place = Place::inGuestsFolder;
            refuseLink(path);
        }
        if (!S_ISLNK(status.st_mode)) {
            at = std::move(next);
            continue;
        }
        QByteArray target(PATH_MAX, Qt::Uninitialized);
        target.truncate(::readlinkat(next.get(), "", target.data(), size_t(target.size())));
        if (target.isEmpty() || ++links > 40) throw Files::Error(path, systemError(ELOOP));
        if (target.startsWith('/')) at = root();
        left.prepend(target);
    }
}

Descriptor find(const QString& path, Place& place) {
    const QStringList folders = [] {
        const std::lock_guard guard(lock);
        return known;
    }();
    for (;;) {
        for (const QString& folder : folders) driveAnswers(folder, std::chrono::seconds(0)); // all at once
        const bool isQuick = driveAnswers(path, std::chrono::seconds(1));
        if (!isQuick && !driveAnswers(path, untilDisksSpin)) {
            place = Place::inGuestsFolder; // perhaps
            throw Files::Error(path, systemError(ETIMEDOUT));
        }
        // A folder on the same drive takes as long as the path did: its guest may keep it busy.
        const std::chrono::seconds patience = isQuick ? std::chrono::seconds(3) : untilDisksSpin;
        std::set<Identity> ground;
        QStringList silent; // on drives that have nothing to do with this path, as a rule
        for (const QString& folder : folders) try {
                if (driveAnswers(folder, patience))
                    ground.insert(identityOf(find(folder, ground, place)));
                else
                    silent << folder;
            } catch (const Files::Error&) { // it is away, or no guest's after all
            }
        Descriptor found = find(path, ground, place);
        const auto isBack = [](const QString& folder) { return driveAnswers(folder, std::chrono::seconds(1)); };
        if (std::ranges::none_of(silent, isBack)) return found;
    }
}

} // namespace

void set(const QStringList& folders) {
    const std::lock_guard guard(lock);
    known = folders;
    // The outer ones first: a guest may have put a link in the place of a folder within its own.
    std::ranges::sort(known, {}, &QString::size);
}

void markLink(int link) {
    struct stat status {};
    if (::fstat(link, &status) != 0 || !S_ISLNK(status.st_mode)) return;
    const timespec times[] = {{0, UTIME_OMIT}, {status.st_mtim.tv_sec, guestsMark}};
    (void)!::utimensat(AT_FDCWD, ("/proc/self/fd/" + QByteArray::number(link)).constData(), times, 0);
}

Descriptor find(const QString& path) {
    Place place{};
    return find(path, place);
}

std::unique_ptr<QFile> openFile(const QString& path) {
    const Found found(path);
    if (!QFileInfo(found.path()).isFile())
        throw Files::Error(path, translated("This isn't a file.")); // a pipe never ends
    Descriptor descriptor(::open(QFile::encodeName(found.path()).constData(), O_RDONLY | O_CLOEXEC));
    if (!descriptor) throw Files::Error(path, systemError());
    auto file = std::make_unique<QFile>(path);
    file->open(descriptor.release(), QIODevice::ReadOnly, QFileDevice::AutoCloseHandle);
    return file;
}

NewFile newFile(const QString& path) {
    QFileInfo file(path);
    for (int links = 0; links <= 40; ++links) {
        Place place{};
        Descriptor folder = find(file.path(), place);
        file.setFile(pathOf(folder) + u'/' + file.fileName());
        struct stat status {};
        ::fstatat(folder.get(), QFile::encodeName(file.fileName()).constData(), &status, AT_SYMLINK_NOFOLLOW);
        if (place != Place::elsewhere || !S_ISLNK(status.st_mode) || isGuestsLink(status))
            return {std::move(folder), file.fileName()};
        file.setFile(file.symLinkTarget()); // a person's own
    }
    throw Files::Error(path, systemError(ELOOP));
}

bool guestsCanChange(const QString& path) {
    Place place{};
    try {
        find(path, place);
    } catch (const Files::Error&) { // there is nothing yet, or a link out of their folders, which they can turn
    }
    return place == Place::inGuestsFolder;
}

Found::Found(const QString& path) : m_knownPath(path), m_descriptor(find(path)) {
    struct stat status {};
    if (::fstat(m_descriptor.get(), &status) == 0 && S_ISFIFO(status.st_mode))
        throw Files::Error(path, translated("This isn't a file."));
}

QString Found::path() const { return QStringLiteral("/proc/%1/fd/%2").arg(::getpid()).arg(m_descriptor.get()); }

QString Found::realPath() const { return pathOf(m_descriptor); }

Descriptor Found::folder() const {
    const QString path = QFileInfo(realPath()).path();
    open_how how{.flags = O_PATH | O_DIRECTORY | O_CLOEXEC, .mode = 0, .resolve = RESOLVE_NO_SYMLINKS};
    Descriptor folder(int(::syscall(SYS_openat2, AT_FDCWD, QFile::encodeName(path).constData(), &how, sizeof how)));
    if (!folder) throw Files::Error(path, systemError());
    return folder;
}

} // namespace Platform::GuestGround

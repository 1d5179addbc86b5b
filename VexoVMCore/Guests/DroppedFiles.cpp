#include "VexoVMCore/Guests/DroppedFiles.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include <QDirIterator>
#include <QMutex>
#include <QRegularExpression>
#include <QUuid>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/stat.h>

namespace DroppedFiles {

using namespace Qt::StringLiterals;
using FileTree::Content;
using FileTree::Place;
using Platform::Descriptor;
namespace GuestGround = Platform::GuestGround;
using Platform::Files::Error;

QString sanitizeFilename(const QString& text) {
    static const QRegularExpression forbidden(uR"([\\:\x00<>"|?*])"_s);
    const QString name = text.section(u'/', -1, -1, QString::SectionSkipEmpty).replace(forbidden, u"_"_s).trimmed();
    if (name.isEmpty() || name == u"." || name == u"..")
        return u"file-"_s + QUuid::createUuid().toString(QUuid::Id128).left(6).toUpper();
    return Platform::firstCharacters(name, 180, 255);
}

static QString numbered(const QString& name, int number) {
    if (number == 0) return name;
    qsizetype dot = name.lastIndexOf(u'.');
    if (dot <= 0 || name.size() - dot > 32) dot = name.size(); // no extension
    return Platform::fittingName(name.left(dot), u"-%1"_s.arg(number) + name.mid(dot));
}

QStringList freeNames(const QStringList& names, const QStringList& taken) {
    QSet<QString> folded; // a guest may name a million
    for (const QString& name : taken) folded << name.toCaseFolded();
    QStringList free;
    for (const QString& name : names) {
        int number = 0;
        while (folded.contains(numbered(name, number).toCaseFolded())) ++number;
        free << numbered(name, number);
        folded << free.last().toCaseFolded();
    }
    return free;
}

static QString pathOf(int descriptor) { return QFile::symLinkTarget(u"/proc/self/fd/%1"_s.arg(descriptor)); }

static void copy(const QString& from, const Place& to, Content content, std::optional<qint64> reserve = {}) {
    const GuestGround::Found found(from);
    const QFileInfo source(found.realPath()); // a link that was picked stands for its target
    const QString target = pathOf(to.folder);
    if ((target + u'/').startsWith(source.filePath() + u'/'))
        throw Error(from, vexoText("A folder can't be copied into itself.", "Bir klasör kendi içine kopyalanamaz."));
    const Descriptor folder = found.folder();
    FileTree::copy({folder.get(), QFile::encodeName(source.fileName())}, to, content, reserve);
}

void copy(const QString& from, const QString& to, Content content) {
    const QFileInfo target(to);
    const Descriptor folder = GuestGround::find(target.path());
    copy(from, {folder.get(), QFile::encodeName(target.fileName())}, content);
}

QString stagingFolder() { return Platform::Files::applicationSupport() + u"/PellandOn/VexoVM/DropStaging"_s; }

Workplace::Workplace(const QString& stagingFolder)
    : m_folder(stagingFolder + u'/' + QUuid::createUuid().toString(QUuid::WithoutBraces)) {
    Platform::Files::makePrivateFolder(m_folder);
}

Workplace::~Workplace() {
    if (!m_folder.isEmpty() && !FileTree::remove({AT_FDCWD, QFile::encodeName(m_folder)}))
        qWarning("%s can't be removed now. The next start tries again.", qUtf8Printable(m_folder));
}

int Workplace::removeLinksOut() const { return FileTree::removeLinksOut({AT_FDCWD, QFile::encodeName(m_folder)}); }

static Descriptor enter(const GuestFolder& folder) {
    Platform::Files::makeFolder(folder.parent);
    const Descriptor parent = GuestGround::find(folder.parent);
    const QByteArray name = QFile::encodeName(folder.name);
    if (::mkdirat(parent.get(), name.constData(), 0755) != 0 && errno != EEXIST)
        throw Error(folder.path(), Platform::systemError());
    Descriptor entered(::openat(parent.get(), name.constData(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (entered) return entered;
    if (errno != ENOTDIR && errno != ELOOP) throw Error(folder.path(), Platform::systemError());
    throw Error(folder.path(), vexoText("It is a link, or no folder.", "Bir bağlantı ya da klasör değil."));
}

static int moveUnlessTaken(const Place& from, const Place& to) {
    const char *source = from.name.constData(), *target = to.name.constData();
    if (::renameat2(from.folder, source, to.folder, target, RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL) return errno;
    // A file system that can't look and move in one step: something of our own takes the name first.
    struct stat status {};
    if (::fstatat(from.folder, source, &status, AT_SYMLINK_NOFOLLOW) != 0) return errno;
    const int claimed =
        S_ISDIR(status.st_mode) ? ::mkdirat(to.folder, target, 0700) : ::mknodat(to.folder, target, S_IFREG | 0600, 0);
    return claimed == 0 && ::renameat(from.folder, source, to.folder, target) == 0 ? 0 : errno;
}

// Nothing where that takes a copy, since the two lie in different file systems.
static std::optional<QString> moveToFreeName(const Place& from, int folder, const QString& name) {
    for (int number = 0; number <= 999; ++number) {
        const QString candidate = numbered(name, number);
        const int problem = moveUnlessTaken(from, {folder, QFile::encodeName(candidate)});
        if (problem == 0) return candidate;
        if (problem == EXDEV) return {};
        if (problem != EEXIST) throw Error(name, Platform::systemError(problem));
    }
    throw Error(name, Platform::systemError(EEXIST));
}

// A copy that an earlier studio's end has cut off. There is one studio at a time, so what is there before its first
// copy into a folder is none of its own.
static void removeUnfinished(int folder) {
    static const QRegularExpression ours(uR"(\A\.vexodrop-[0-9a-f]{32}\z)"_s);
    static QMutex oneAtATime;
    static std::map<QString, std::once_flag> tidied;
    QMutexLocker lock(&oneAtATime);
    std::once_flag& isTidy = tidied[pathOf(folder)];
    lock.unlock(); // a guest may have made millions of names there, which only its own drops wait for
    std::call_once(isTidy, [&] {
        QDirIterator all(u"/proc/self/fd/%1"_s.arg(folder), QDir::AllEntries | QDir::Hidden);
        while (all.hasNext())
            if (const QString name = all.nextFileInfo().fileName(); ours.match(name).hasMatch())
                FileTree::remove({folder, QFile::encodeName(name)});
    });
}

static QString copyInto(const GuestFolder& folder, const QString& name, const QString& from,
                        std::optional<qint64> reserve = {}) {
    const Descriptor entered = enter(folder);
    removeUnfinished(entered.get());
    const Place hidden{entered.get(), ".vexodrop-" + QUuid::createUuid().toByteArray(QUuid::Id128)};
    const auto tidy = qScopeGuard([&] { FileTree::remove(hidden); });
    copy(from, hidden, Content::copied, reserve);
    return folder.path() + u'/' + moveToFreeName(hidden, entered.get(), name).value();
}

QString copyInto(const GuestFolder& folder, const QString& from) {
    return copyInto(folder, QDir(from).dirName(), from);
}

QString moveInto(const GuestFolder& folder, const QString& name, const QString& from, std::optional<qint64> reserve) {
    const auto moved = moveToFreeName({AT_FDCWD, QFile::encodeName(from)}, enter(folder).get(), name);
    return moved ? folder.path() + u'/' + *moved : copyInto(folder, name, from, reserve);
}

} // namespace DroppedFiles

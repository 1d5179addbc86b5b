#include "VexoVMCore/Disks/Unrecorded.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/OwnFiles.h"
#include <QCryptographicHash>
#include <QDir>
#include <QRegularExpression>
#include <QSet>
#include <QUuid>
#include <fcntl.h>
#include <filesystem>

static const QString markPrefix = QStringLiteral(".unrecorded-"), unfinishedPrefix = QStringLiteral(".unfinished-");

// A storage folder in the network may belong to several studios. Each user has only one on a computer.
static QString thisStudio() {
    static const QByteArray owner = QSysInfo::machineUniqueId() + ' ' + QByteArray::number(::getuid());
    static const QString name =
        QString::fromLatin1(QCryptographicHash::hash(owner, QCryptographicHash::Sha256).toHex().left(8));
    return name;
}

// Its number alone would come back after a restart.
static QString thisRun() {
    static const QString start = QUuid::createUuid().toString(QUuid::Id128).left(8);
    return thisStudio() + start + QString::number(::getpid());
}

// What this process makes meanwhile is its own affair, and what another studio makes is that one's.
static bool isOver(const QString& run) { return run.startsWith(thisStudio()) && run != thisRun(); }

static QString markOf(const QString& path) {
    const QFileInfo file(QDir::cleanPath(path));
    return file.path() + u'/' + markPrefix + file.fileName();
}

void Unrecorded::mark(const QStringList& paths) {
    QSet<QString> folders;
    for (const QString& path : paths) {
        const QString mark = markOf(path);
        const QByteArray run = thisRun().toLatin1();
        const Platform::Descriptor file = OwnFiles::open(mark, O_WRONLY | O_CREAT | O_TRUNC);
        // It is on the drive before an inventory without the path, which may lie on another one.
        const bool isWritten =
            file && ::write(file.get(), run.constData(), size_t(run.size())) == run.size() && ::fsync(file.get()) == 0;
        if (isWritten)
            folders += QFileInfo(mark).path();
        else if (const int problem = errno;
                 problem != ENOSPC && problem != EDQUOT && problem != ENOENT && problem != ENAMETOOLONG)
            throw Platform::Files::Error(path, Platform::systemError(problem));
    }
    for (const QString& folder : std::as_const(folders)) Platform::syncFolder(folder);
}

void Unrecorded::forget(const QStringList& paths) {
    for (const QString& path : paths) QFile::remove(markOf(path));
}

void Unrecorded::remove(const QStringList& paths) {
    std::optional<Platform::Files::Error> problem;
    for (const QString& path : paths) {
        const QFileInfo file(QDir::cleanPath(path));
        // As much as can be. Of a link only the link goes: what it leads to may hold anything.
        if (file.isDir() && !file.isSymLink()) QDir(path).removeRecursively();
        std::error_code reason;
        std::filesystem::remove_all(QFile::encodeName(file.filePath()).toStdString(), reason);
        if (!reason)
            QFile::remove(markOf(path));
        else if (!problem)
            problem.emplace(path, Platform::systemError(reason.value()));
    }
    if (problem) throw *problem;
}

// What stays keeps its mark: the next launch tries again.
static void removeIfPossible(const QString& path) {
    try {
        Unrecorded::remove({path});
    } catch (const Platform::Files::Error& error) {
        qWarning("%s", error.what());
    }
}

bool Unrecorded::isMarked(const QString& path) { return QFileInfo(markOf(path)).isFile(); }
bool Unrecorded::isMark(const QString& name) { return name.startsWith(markPrefix); }

QString Unrecorded::unfinishedName() { return unfinishedPrefix + thisRun() + QStringLiteral("-XXXXXX"); }

static QStringList entries(const QString& folder, const QString& prefix) {
    return QDir(folder).entryList({prefix + u'*'}, QDir::Files | QDir::Dirs | QDir::Hidden | QDir::NoSymLinks);
}

// Whoever made it may never come back, as after a new installation: then it goes once nothing has touched it for long.
static bool isAbandoned(const QFileInfo& unfinished) {
    static const QRegularExpression ours(QStringLiteral("^[^-]+-([0-9a-f]{8,16}[0-9]+)-[A-Za-z]{6}$"));
    const auto match = ours.match(unfinished.fileName());
    return match.hasMatch() &&
           (isOver(match.captured(1)) || unfinished.lastModified() < QDateTime::currentDateTime().addMonths(-1));
}

bool Unrecorded::isBeingFilled(const QString& folder) {
    return !std::ranges::all_of(entries(folder, unfinishedPrefix),
                                [&](const QString& name) { return isAbandoned(QFileInfo(folder, name)); });
}

void Unrecorded::sweepUnfinished(const QString& folder) {
    for (const QString& name : entries(folder, unfinishedPrefix))
        if (isAbandoned(QFileInfo(folder, name))) removeIfPossible(folder + u'/' + name);
}

void Unrecorded::sweep(const QString& folder, const QStringList& recorded) {
    sweepUnfinished(folder);
    for (const QString& name : entries(folder, markPrefix)) {
        OwnFiles::File mark(folder + u'/' + name);
        if (!mark.open(QFile::ReadOnly) || !isOver(QString::fromLatin1(mark.readAll()))) continue;
        const QString marked = name.mid(markPrefix.size());
        if (recorded.contains(marked))
            mark.remove();
        else
            removeIfPossible(Platform::Files::child(folder, marked));
    }
}

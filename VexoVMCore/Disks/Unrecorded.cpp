#include "VexoVMCore/Disks/Unrecorded.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewFile.h"
#include <QDir>
#include <QRegularExpression>
#include <QSet>
#include <QUuid>
#include <unistd.h>

static const QString markPrefix = QStringLiteral(".unrecorded-"), unfinishedPrefix = QStringLiteral(".unfinished-");

// What this process makes meanwhile is its own affair. Its number alone would come back after a restart.
static QString thisRun() {
    static const QString start = QUuid::createUuid().toString(QUuid::Id128).left(8);
    return start + QString::number(::getpid());
}

static QString markOf(const QString& path) {
    const QFileInfo file(QDir::cleanPath(path));
    return file.path() + u'/' + markPrefix + file.fileName();
}

void Unrecorded::mark(const QStringList& paths) {
    QSet<QString> folders;
    for (const QString& path : paths) {
        QFile file(markOf(path));
        if (!file.open(QFile::WriteOnly | QFile::Unbuffered)) continue;
        file.write(thisRun().toLatin1());
        ::fsync(file.handle()); // before an inventory without the path, which may lie on another drive
        folders += QFileInfo(file).path();
    }
    for (const QString& folder : std::as_const(folders)) Platform::syncFolder(folder);
}

void Unrecorded::forget(const QStringList& paths) {
    for (const QString& path : paths) QFile::remove(markOf(path));
}

bool Unrecorded::remove(const QStringList& paths) {
    bool isAllGone = true;
    for (const QString& path : paths) {
        const QFileInfo file(QDir::cleanPath(path));
        // Of a link only the link goes: what it leads to may hold anything.
        const bool isGone = file.isDir() && !file.isSymLink()
                                ? QDir(path).removeRecursively()
                                : (!file.exists() && !file.isSymLink()) || QFile::remove(file.filePath());
        if (isGone) QFile::remove(markOf(path));
        isAllGone = isAllGone && isGone;
    }
    return isAllGone;
}

bool Unrecorded::isMarked(const QString& path) { return QFileInfo(markOf(path)).isFile(); }
bool Unrecorded::isMark(const QString& name) { return name.startsWith(markPrefix); }

QString Unrecorded::unfinishedName() { return unfinishedPrefix + thisRun() + QStringLiteral("-XXXXXX"); }

static QStringList entries(const QString& folder, const QString& prefix) {
    return QDir(folder).entryList({prefix + u'*'}, QDir::Files | QDir::Dirs | QDir::Hidden | QDir::NoSymLinks);
}

void Unrecorded::sweepUnfinished(const QString& folder) {
    static const QRegularExpression ours(QStringLiteral("^[^-]+-([0-9a-f]{8}[0-9]+)-[A-Za-z]{6}$"));
    for (const QString& name : entries(folder, unfinishedPrefix))
        if (const auto match = ours.match(name); match.hasMatch() && match.captured(1) != thisRun())
            remove({folder + u'/' + name});
}

void Unrecorded::sweep(const QString& folder, const QStringList& recorded) {
    sweepUnfinished(folder);
    for (const QString& name : entries(folder, markPrefix)) {
        QFile mark(folder + u'/' + name);
        if (!mark.open(QFile::ReadOnly) || mark.readAll() == thisRun().toLatin1()) continue;
        const QString marked = name.mid(markPrefix.size());
        if (recorded.contains(marked))
            mark.remove();
        else
            remove({Platform::Files::child(folder, marked)});
    }
}

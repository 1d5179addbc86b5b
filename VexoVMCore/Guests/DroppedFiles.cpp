#include "VexoVMCore/Guests/DroppedFiles.h"
#include "Platform/Foundation/Files.h"
#include <QDir>
#include <QRegularExpression>
#include <QTextBoundaryFinder>
#include <QUuid>
#include <fcntl.h>
#include <filesystem>

namespace DroppedFiles {

using namespace Qt::StringLiterals;
using Platform::Files::Error;

QString sanitizeFilename(const QString& text) {
    static const QRegularExpression forbidden(uR"([\\:\x00<>"|?*])"_s);
    const QString name = text.section(u'/', -1, -1, QString::SectionSkipEmpty).replace(forbidden, u"_"_s).trimmed();
    if (name.isEmpty() || name == u"." || name == u"..")
        return u"file-"_s + QUuid::createUuid().toString(QUuid::Id128).left(6).toUpper();
    QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, name);
    for (int count = 0; count < 180 && characters.position() < name.size(); ++count) characters.toNextBoundary();
    return fitted(name.left(characters.position()));
}

QString fitted(const QString& name, const QString& ending) {
    const QByteArray bytes = name.toUtf8();
    qsizetype size = std::clamp<qsizetype>(longestName - ending.toUtf8().size(), 0, bytes.size());
    while (size > 0 && size < bytes.size() && (bytes[size] & 0xC0) == 0x80) --size; // not within a character
    return QString::fromUtf8(bytes.first(size)) + ending;
}

static QString numbered(const QString& name, int number) {
    if (number == 0) return name;
    qsizetype dot = name.lastIndexOf(u'.');
    if (dot <= 0 || name.size() - dot > 32) dot = name.size(); // no extension
    return fitted(name.left(dot), u"-%1"_s.arg(number) + name.mid(dot));
}

// False when the name is taken, be it by a link that leads nowhere.
static bool moveUnlessTaken(const QString& from, const QString& to) {
    const QByteArray source = QFile::encodeName(from), target = QFile::encodeName(to);
    if (::renameat2(AT_FDCWD, source.constData(), AT_FDCWD, target.constData(), RENAME_NOREPLACE) == 0) return true;
    if (errno == EEXIST) return false;
    if (errno == EINVAL) { // a file system that can't look and move in one step
        if (const QFileInfo there(to); there.exists() || there.isSymLink()) return false;
        if (::rename(source.constData(), target.constData()) == 0) return true;
    }
    throw Error(to, qt_error_string());
}

QString moveInto(const QString& folder, const QString& name, const QString& from) {
    for (int number = 0; number <= 999; ++number)
        if (const QString path = Platform::Files::child(folder, numbered(name, number)); moveUnlessTaken(from, path))
            return path;
    throw Error(folder + u'/' + name, qt_error_string(EEXIST));
}

QString freeName(const QString& name, const QStringList& taken) {
    int number = 0;
    while (taken.contains(numbered(name, number), Qt::CaseInsensitive)) ++number;
    return numbered(name, number);
}

void copy(const QString& from, const QString& to) {
    const QString source = QFileInfo(from).canonicalFilePath();
    if (source.isEmpty()) throw Error(from, qt_error_string(ENOENT));
    if ((QFileInfo(to).dir().canonicalPath() + u'/').startsWith(source + u'/'))
        throw Error(from, u"A folder can't be copied into itself."_s);
    using Option = std::filesystem::copy_options;
    std::error_code problem;
    std::filesystem::copy(QFile::encodeName(source).toStdString(), QFile::encodeName(to).toStdString(),
                          Option::recursive | Option::copy_symlinks, problem);
    if (problem) throw Error(from, qt_error_string(problem.value()));
}

QString copyInto(const QString& folder, const QString& from) {
    const QTemporaryDir workplace = workplaceIn(folder);
    const QString name = QDir(from).dirName();
    copy(from, workplace.filePath(name));
    return moveInto(folder, name, workplace.filePath(name));
}

QTemporaryDir workplaceIn(const QString& folder) {
    Platform::Files::makeFolder(folder);
    QTemporaryDir workplace(folder + u"/.vexodrop-XXXXXX"_s);
    if (!workplace.isValid()) throw Error(folder, workplace.errorString());
    return workplace;
}

} // namespace DroppedFiles

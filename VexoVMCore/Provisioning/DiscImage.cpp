/*
 * Builds an ISO image by running genisoimage or mkisofs. Entries given as bytes are first written
 * to a temporary folder, those of the host are used where they lie, and each becomes one argument
 * that maps a place on the disc to its source. The tool runs twice with the same arguments, once
 * to learn the size and once to write. The result replaces the target only after the second run
 * has succeeded.
 */
#include "VexoVMCore/Provisioning/DiscImage.h"
#include "Platform/Foundation/DebianPackages.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include <QDir>
#include <QTemporaryDir>
#include <QTemporaryFile>

using namespace Qt::StringLiterals;
namespace Files = Platform::Files;

namespace {

// "linux/install.sh" passes through Files::child as "linux", then as "install.sh".
QString placeOnDisc(const QString& name) {
    QString place;
    for (const QString& component : name.split(u'/')) place = Files::child(place, component);
    return place;
}

QString graftPoint(const QString& place, const QString& source) {
    // An unescaped "=" separates the two paths. Backslashes come first, or those added before "="
    // would be doubled: "a=b" must become "a\=b".
    const auto escaped = [](QString path) { return path.replace(u'\\', u"\\\\"_s).replace(u'=', u"\\="_s); };
    return escaped(place) + u'=' + escaped(source);
}

QString stage(const DiscFile& entry, const QString& path) {
    OwnFiles::File file(path);
    // The flush brings out write errors while they can still be reported. The owner's execute bit
    // is enough, since -r extends it to everyone on the disc.
    if (!file.open(QIODevice::WriteOnly) || file.write(entry.contents) != entry.contents.size() || !file.flush() ||
        (entry.isExecutable && !file.setPermissions(file.permissions() | QFileDevice::ExeOwner)))
        throw Files::Error(file);
    return path;
}

// A link that was picked stands for its target; those inside a folder stay links.
QString resolved(const QString& hostPath) {
    // Empty for a missing file and for a link whose target is gone.
    const QString path = QFileInfo(hostPath).canonicalFilePath();
    if (path.isEmpty()) throw Files::Error(hostPath, Platform::systemError(ENOENT));
    return path;
}

} // namespace

void writeDiscImage(const QString& path, const QString& volumeLabel, const QList<DiscFile>& files,
                    std::stop_token stop) {
    auto tool = VexoBinaryLocator::locate(u"genisoimage"_s);
    if (!tool) tool = VexoBinaryLocator::locate(u"mkisofs"_s); // openSUSE's, which takes the same options
    if (!tool) {
        const QString command = Platform::DebianPackages::install(u"genisoimage"_s);
        throw Platform::Error(vexoText("genisoimage was not found. Install it (`{0}`) to build discs.",
                                       "genisoimage bulunamadı. Disk üretmek için kurun (`{0}`).", {command}));
    }

    // Must outlive both runs, which read the staged files; it is deleted on return.
    const QTemporaryDir staging(Files::temporary() + u"/disc-XXXXXX"_s);
    if (!staging.isValid()) throw Files::Error(Files::temporary(), Platform::systemError(staging.errorString()));
    const QString folder = QFileInfo(path).absolutePath();
    // In the target's own folder, so the final move stays within one file system.
    QTemporaryFile image(folder + u'/' + Unrecorded::unfinishedName());
    if (!image.open()) throw Files::Error(path, Platform::systemError(image.errorString()));

    QStringList arguments = u"-quiet -input-charset utf-8 -J -joliet-long -r -D -graft-points"_s.split(u' ');
    arguments << u"-V"_s << volumeLabel << u"-o"_s << image.fileName();
    for (const DiscFile& file : files) {
        // The argument count serves as a unique file name: 12 arguments precede the first entry,
        // so it is staged as "12" and the next as "13".
        const QString source = file.hostPath.isEmpty()
                                   ? stage(file, staging.filePath(QString::number(arguments.size())))
                                   : resolved(file.hostPath);
        arguments << graftPoint(placeOnDisc(file.name), source);
    }
    const auto run = [&](const QStringList& more) {
        const VexoProcessResult result = VexoProcessRunner::run(*tool, more + arguments, {.cancellation = stop});
        if (result.exitCode != 0)
            throw Platform::Error(vexoText("genisoimage failed: ", "genisoimage başarısız oldu: ") +
                                  result.stderrString().trimmed());
        return result.stdoutString();
    };
    // With -print-size the tool writes no image and prints a number of sectors: 500 would mean
    // 1,024,000 bytes.
    constexpr qint64 sector = 2048;
    const Platform::PromisedRoom room(folder, sector * run({u"-print-size"_s}).trimmed().toLongLong());
    run({});
    Files::moveOver(image.fileName(), path);
    // Only now, so that any earlier exception still deletes the unfinished image.
    image.setAutoRemove(false);
}

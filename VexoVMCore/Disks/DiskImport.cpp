#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>
#include <QSet>
#include <csignal>
#include <fcntl.h>

namespace DiskAndAPFSSnapshotEngine {

static const QStringList convertedFormats{QStringLiteral("qcow2"), QStringLiteral("vhdx"), QStringLiteral("vmdk"),
                                          QStringLiteral("vdi")}; // qemu-img calls them the same

bool requiresQemuImgConversion(const QString& path) {
    return convertedFormats.contains(QFileInfo(path).suffix().toLower());
}

bool isExternalVirtualDiskFormat(const QString& path) {
    return requiresQemuImgConversion(path) || QFileInfo(path).suffix().toLower() == QStringLiteral("raw");
}

// The format to convert an image from; none for a raw one. What the file begins with counts for more than its name.
static std::optional<QString> formatToConvert(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) throw Platform::Files::Error(path, file.errorString());
    const QByteArray start = file.read(512);
    if (start.startsWith("QFI\xfb")) return QStringLiteral("qcow2");
    if (start.startsWith("vhdxfile")) return QStringLiteral("vhdx");
    if (start.startsWith("KDMV") || start.startsWith("COWD") || start.toLower().startsWith("# disk descriptorfile"))
        return QStringLiteral("vmdk");
    if (start.mid(64, 4) == QByteArray("\x7f\x10\xda\xbe", 4)) return QStringLiteral("vdi");
    if (requiresQemuImgConversion(path)) return QFileInfo(path).suffix().toLower();
    return {};
}

// Runs the tool and returns what it printed.
static QByteArray runQemuImg(const std::optional<QString>& program, const QStringList& arguments,
                             const VMDiskWork& work, const QList<int>& descriptors = {},
                             const std::function<void(const QByteArray&)>& onOutput = {}) {
    if (!program || !QFileInfo(*program).isFile() || !QFileInfo(*program).isExecutable())
        throw VMDiskError::qemuImgNotInstalled();
    QByteArray output, error;
    Platform::ChildProcess child(
        {.program = *program,
         .arguments = arguments,
         .output = {.handler =
                        [&](const QByteArray& bytes) {
                            if (onOutput) return onOutput(bytes);
                            output += bytes;
                        }},
         .error = {.handler = [&](const QByteArray& bytes) { error = (error + bytes).right(32 * 1024); }},
         .descriptors = descriptors,
         .signalWhenApplicationEnds = SIGTERM});
    const std::stop_callback stop(work.stop, [&] { child.stop(); });
    const auto exit = child.exit().result();
    if (work.stop.stop_requested()) throw VMDiskWorkStopped();
    if (!exit.ok())
        throw VMDiskError::conversionFailed(error.trimmed().isEmpty() ? QStringLiteral("Exit code %1").arg(exit.code)
                                                                      : QString::fromUtf8(error.trimmed()));
    return output;
}

// An image can name other files as parts of itself, and converting it copies what they hold into the guest. A
// stranger's image may only name files that lie beside it.
static void checkReferences(QString image, QString format, const std::optional<QString>& qemuImgPath,
                            const VMDiskWork& work) {
    const QString folder = QFileInfo(image).absolutePath();
    QSet<QString> seen;
    while (!seen.contains(image)) {
        seen.insert(image);
        QStringList arguments{QStringLiteral("info"), QStringLiteral("--output=json")};
        if (!format.isEmpty()) arguments << QStringLiteral("-f") << format;
        const QJsonObject info = QJsonDocument::fromJson(runQemuImg(qemuImgPath, arguments << image, work)).object();
        const QJsonObject specific = info[u"format-specific"][u"data"].toObject();
        const auto resolved = [&](const QString& reference) {
            const QString file = QFileInfo(QDir(folder), reference).canonicalFilePath();
            // With a colon it could mean a network address or another disk driver.
            if (reference.contains(u':') || file.isEmpty() || QFileInfo(file).path() != folder)
                throw VMDiskError::conversionFailed(
                    QStringLiteral("The image refers to a file outside its own folder: ") + reference);
            return file;
        };
        for (const QJsonValue& extent : specific[u"extents"].toArray()) resolved(extent[u"filename"].toString());
        if (specific.contains(u"data-file")) resolved(specific[u"data-file"].toString());
        const QString backing = info[u"backing-filename"].toString();
        if (backing.isEmpty()) return;
        image = resolved(backing);
        format = info[u"backing-filename-format"].toString();
    }
    throw VMDiskError::conversionFailed(QStringLiteral("The image refers to itself."));
}

static void convertInto(const NewFile& target, const QString& source, const QString& format,
                        const std::optional<QString>& qemuImgPath, const VMDiskWork& work) {
    const QString image = QFileInfo(source).canonicalFilePath();
    checkReferences(image, format, qemuImgPath, work);
    const auto report = [&](const QByteArray& output) {
        static const QRegularExpression percent(QStringLiteral("\\(([0-9.]+)/100%\\)"));
        const auto match = percent.match(QString::fromLatin1(output));
        if (work.progress && match.hasMatch()) work.progress(qint64(match.captured(1).toDouble() * 100), 10000);
    };
    runQemuImg(qemuImgPath,
               {QStringLiteral("convert"), QStringLiteral("-p"), QStringLiteral("-f"), format, QStringLiteral("-O"),
                QStringLiteral("raw"), image, QStringLiteral("/dev/fd/3")},
               work, {target.descriptor()}, report);
}

void convertExternalDiskToRaw(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              const std::optional<QString>& qemuImgPath, const VMDiskWork& work) {
    claim.mustCover(destination);
    if (!QFileInfo::exists(source)) throw VMDiskError::sourceDiskMissing(source);
    NewFile file(destination);
    convertInto(file, source, formatToConvert(source).value_or(QStringLiteral("raw")), qemuImgPath, work);
    file.sync();
    file.commit();
}

qint64 importPrimaryDiskImage(const VMMachineClaim& claim, const QString& source, const QString& destination,
                              qint64 targetDiskSizeGB, const std::optional<QString>& qemuImgPath,
                              const VMDiskWork& work) {
    claim.mustCover(destination);
    if (!QFileInfo::exists(source)) throw VMDiskError::sourceDiskMissing(source);
    NewFile file(destination);
    if (const auto format = formatToConvert(source)) {
        convertInto(file, source, *format, qemuImgPath, work);
    } else {
        VMDiskMeter meter(work, SparseFile::size(source).allocated);
        const Platform::Descriptor from(::open(QFile::encodeName(source).constData(), O_RDONLY | O_CLOEXEC));
        if (!from) throw Platform::Files::Error(source, qt_error_string());
        SparseFile::copy(from.get(), file.descriptor(), meter);
    }
    qint64 size = ::lseek(file.descriptor(), 0, SEEK_END);
    if (size < targetDiskSizeGB << 30) {
        if (targetDiskSizeGB > 4096) throw VMDiskError::invalidSize(targetDiskSizeGB);
        size = targetDiskSizeGB << 30;
        if (::ftruncate(file.descriptor(), size) != 0) throw VMDiskError::sparseCreationFailed(qt_error_string());
    }
    file.sync();
    file.commit();
    return qMax((size + (1ll << 30) - 1) >> 30, 1);
}

} // namespace DiskAndAPFSSnapshotEngine

#include "VexoVMCore/Disks/Foreign/ForeignImage.h"
#include "VexoVMCore/Disks/Foreign/Qcow2File.h"
#include "VexoVMCore/Disks/Foreign/VmdkFile.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include <QDir>
#include <QJsonDocument>
#include <QJsonObject>

using namespace Qt::StringLiterals;

namespace ForeignImage {

std::optional<QString> formatOf(const QString& path) {
    const QByteArray start = ImageFile(path).bytes(0, 512);
    if (start.startsWith(Qcow2File::magic)) return u"qcow2"_s;
    if (start.startsWith("vhdxfile")) return u"vhdx"_s;
    if (start.startsWith("KDMV") || start.startsWith("COWD") || start.toLower().startsWith("# disk descriptorfile"))
        return u"vmdk"_s;
    if (start.mid(64, 4) == "\x7f\x10\xda\xbe") return u"vdi"_s;
    return {};
}

namespace {

// Follows the references of one image.
class References {
public:
    References(const QDir& folder, std::stop_token stop) : m_folder(folder), m_stop(std::move(stop)) {}

    // In the words of QEMU's block layer.
    QJsonObject describe(const QString& path, const QString& format) {
        enter(path);
        QJsonObject image{{u"driver"_s, format}, {u"file"_s, plainFile(path)}};
        if (format == u"qcow2")
            describeQcow2(path, image);
        else if (format == u"vmdk")
            describeVmdk(path, image);
        else if (format == u"vdi")
            checkVdi(path);
        else if (format != u"raw" && format != u"vhdx") // these name no other file
            throw VMDiskError::conversionFailed(u"The image builds on one of an unknown format: "_s + format);
        return image;
    }

private:
    static QJsonObject plainFile(const QString& path) { return {{u"driver"_s, u"file"_s}, {u"filename"_s, path}}; }

    // QEMU would read what is missing as zeros, and report success.
    static void requireWhole(bool isWhole, const QString& path) {
        if (!isWhole) throw VMDiskError::conversionFailed(u"The image is cut off: "_s + path);
    }

    static void checkVdi(const QString& path) {
        constexpr quint64 dataField = 0x158, blockSizeField = 0x178, allocatedBlocksField = 0x184;
        const ImageFile file(path);
        const auto field = [&](quint64 position) -> quint64 { return file.littleEndian<quint32>(position); };
        requireWhole(file.holds(field(dataField), field(blockSizeField) * field(allocatedBlocksField)), path);
    }

    void enter(const QString& path) {
        if (m_seen.contains(path)) throw VMDiskError::conversionFailed(u"The image refers to itself."_s);
        m_seen.insert(path);
    }

    QString beside(const QByteArray& reference) const {
        const QString name = QString::fromUtf8(reference);
        const QFileInfo file(m_folder.path() + u'/' + name);
        const bool isPlainName = name.toUtf8() == reference && !name.contains(u'/') && !name.contains(QChar(0));
        if (!isPlainName || file.isSymLink() || !file.isFile())
            throw VMDiskError::conversionFailed(u"The image refers to a file outside its own folder: "_s + name);
        return file.filePath();
    }

    // Null keeps QEMU from following a reference that we haven't seen.
    QJsonValue backing(const QByteArray& reference, const QString& format) {
        if (reference.isEmpty()) return QJsonValue::Null;
        const QString path = beside(reference);
        return describe(path, format.isEmpty() ? formatOf(path).value_or(u"raw"_s) : format);
    }

    void describeQcow2(const QString& path, QJsonObject& image) {
        const Qcow2File file(path);
        QString dataPath = path;
        if (file.dataFile) {
            dataPath = beside(*file.dataFile);
            image[u"data-file"] = plainFile(dataPath);
        }
        image[u"backing"] = backing(file.backingFile, QString::fromUtf8(file.backingFormat));
        requireWhole(file.isWhole(QFileInfo(dataPath).size(), m_stop), path);
    }

    void describeVmdk(const QString& path, QJsonObject& image) {
        checkExtents(path);
        image[u"backing"] = backing(VmdkFile(path).parent(), u"vmdk"_s);
    }

    void checkExtents(const QString& vmdk) {
        const VmdkFile file(vmdk);
        requireWhole(file.holdsItsGrains(m_stop), vmdk);
        for (const VmdkFile::Extent& extent : file.extents()) {
            const QString path = beside(extent.name);
            if (extent.isFlat) {
                requireWhole(ImageFile(path).holds(extent.firstSector * 512, extent.sectors * 512), path);
                continue;
            }
            enter(path);
            checkExtents(path);
        }
    }

    QDir m_folder;
    std::stop_token m_stop;
    QSet<QString> m_seen;
};

} // namespace

QString checkedAddress(const QString& path, const QString& format, std::stop_token stop) {
    const QFileInfo image(QFileInfo(path).canonicalFilePath());
    const QJsonObject description = References(image.dir(), std::move(stop)).describe(image.filePath(), format);
    return u"json:"_s + QString::fromUtf8(QJsonDocument(description).toJson(QJsonDocument::Compact));
}

} // namespace ForeignImage

#include "VexoVMCore/Plugins/VMPluginPackage.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoText.h"
#include <QFileInfo>
#include <archive.h>
#include <archive_entry.h>

constexpr qint64 largestManifest = 1 << 20;

// At the top of the archive, or in one folder there.
static QByteArray manifestInZip(QFile& file) {
    static const QRegularExpression place(QStringLiteral(R"(\A([^/]+/)?plugin\.json\z)"));
    const std::unique_ptr<archive, decltype(&archive_read_free)> zip(archive_read_new(), archive_read_free);
    archive_read_support_format_zip(zip.get());
    archive_entry* entry = nullptr;
    if (archive_read_open_filename(zip.get(), QFile::encodeName(file.fileName()).constData(), 1 << 16) == ARCHIVE_OK)
        while (archive_read_next_header(zip.get(), &entry) == ARCHIVE_OK) {
            if (!place.match(QString::fromUtf8(archive_entry_pathname(entry))).hasMatch()) continue;
            QByteArray bytes(largestManifest + 1, Qt::Uninitialized);
            const la_ssize_t size = archive_read_data(zip.get(), bytes.data(), size_t(bytes.size()));
            if (size >= 0) return bytes.first(size);
        }
    throw Platform::Files::Error(file.fileName(), vexoText("The package holds no readable plugin.json.",
                                                           "Pakette okunabilir bir plugin.json yok."));
}

VMPluginManifest readPluginPackage(const QString& path) {
    QFile file(QFileInfo(path).isDir() ? path + "/plugin.json" : path);
    if (!QFileInfo(file).isFile())
        throw Platform::Files::Error(path, vexoText("No plugin.json was found.", "plugin.json bulunamadı."));
    if (!file.open(QIODevice::ReadOnly)) throw Platform::Files::Error(file);
    const QByteArray bytes = file.peek(2) == "PK" ? manifestInZip(file) : file.read(largestManifest + 1);
    if (bytes.size() > largestManifest)
        throw Platform::Files::Error(path,
                                     vexoText("plugin.json is larger than 1 MiB.", "plugin.json 1 MiB'den büyük."));
    try {
        const auto manifest = Json::read<VMPluginManifest>(bytes);
        manifest.check();
        return manifest;
    } catch (const Platform::Error& error) {
        throw Platform::Files::Error(path, error.text());
    }
}

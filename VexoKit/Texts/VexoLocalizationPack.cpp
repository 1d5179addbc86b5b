/*
 * Finds and reads the language packs of a folder: a file is held to a size limit, unpacked if need
 * be, and decoded in one of two JSON shapes. The compressed pack is tried before the plain one,
 * and one that fails is logged and passed over.
 */
#include "VexoKit/Texts/VexoLocalizationPack.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/Lzfse.h"

using namespace Platform;

constexpr qint64 maximumSize = 64 * 1024 * 1024;

QByteArray VexoLocalizationPack::readFile(const QString& path) {
    const QFileInfo info(path);
    if (info.size() > maximumSize) throw Files::Error(path, QStringLiteral("The language pack is too large."));
    const QByteArray bytes = Files::read(path);
    if (info.suffix().compare(QStringLiteral("lzfse"), Qt::CaseInsensitive) != 0) return bytes;
    return Lzfse::decompress(bytes, maximumSize);
}

std::optional<VexoLocalizationPack> VexoLocalizationPack::inFolder(const QString& folder, const QString& code) {
    for (const char* extension : {".json.lzfse", ".json"}) {
        const QString path = folder + u'/' + code + QLatin1StringView(extension);
        if (!QFileInfo(path).isFile()) continue;
        try {
            const QJsonValue json = Json::parse(readFile(path));
            // A plain map such as {"Start": "Starten"} either doesn't decode as a pack or leaves
            // both strings and templates empty; in both cases it goes on to be decoded as a map.
            try {
                auto pack = Json::decode<VexoLocalizationPack>(json);
                if (!pack.strings.isEmpty() || !pack.templates.isEmpty()) return pack;
            } catch (const Json::Error&) {
            }
            return VexoLocalizationPack{.strings = Json::decode<QMap<QString, QString>>(json)};
        } catch (const Platform::Error& error) {
            qInfo("A language pack is left out: %s: %s", qPrintable(path), error.what());
        }
    }
    return {};
}

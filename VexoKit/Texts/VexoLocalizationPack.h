#pragma once
#include "Platform/Foundation/Json.h"

// The texts of one language, as a file ("de.json", or compressed "de.json.lzfse") holds them. A file may also be a
// plain map from English or keys to texts.
struct VexoLocalizationPack {
    QString code;
    QString nativeName;
    QString englishName;
    bool isRTL = false;
    QMap<QString, QString> strings;   // by key or by English text
    QMap<QString, QString> templates; // "Deleted {0} files": "{0} Dateien gelöscht"
    bool operator==(const VexoLocalizationPack&) const = default;
    static void fields(auto& f) {
        using P = VexoLocalizationPack;
        f.field("code", &P::code);
        f.field("nativeName", &P::nativeName);
        f.field("englishName", &P::englishName);
        f.field("isRTL", &P::isRTL);
        f.field("strings", &P::strings);
        f.field("templates", &P::templates);
    }

    // The file's bytes, unpacked if its name ends in ".lzfse". Throws when they can't be had.
    static QByteArray readFile(const QString& path);
    // What a folder has for the language; nothing if it has no file that can be read.
    static std::optional<VexoLocalizationPack> inFolder(const QString& folder, const QString& code);
};

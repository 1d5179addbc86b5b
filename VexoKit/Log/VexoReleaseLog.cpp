/*
 * Reads the release history from JSON lines and picks a record's texts in the reader's language. A
 * damaged line costs only itself, and a file that can't be read gives an empty list.
 */
#include "VexoKit/Log/VexoReleaseLog.h"
#include "Platform/Foundation/Files.h"

template<class T> static T localized(const QMap<QString, T>& texts, VexoLanguage language, const T& fallback) {
    // The language itself comes first, then its parent, then English, and last the record's text
    // without a language. An empty translation counts as a missing one. Without a parent the
    // language is merely looked up twice.
    const auto parent = language.fallbackParent();
    for (VexoLanguage choice : {language, parent.value_or(language), VexoLanguage(VexoLanguage::en)})
        if (const T text = texts.value(choice.rawValue()); !text.isEmpty()) return text;
    return fallback;
}

QString VexoReleaseLogRecord::localizedSummary(VexoLanguage language) const {
    return localized(summaryI18n, language, summary);
}

QStringList VexoReleaseLogRecord::localizedDetails(VexoLanguage language) const {
    return localized(detailsI18n, language, details);
}

QList<VexoReleaseLogRecord> VexoReleaseLogReader::loadBundled(const QString& app) {
    return load(QStringLiteral(":/release-log.jsonl"), app);
}

QList<VexoReleaseLogRecord> VexoReleaseLogReader::load(const QString& path, const QString& app) {
    QList<VexoReleaseLogRecord> records;
    try {
        for (const QByteArray& line : Platform::Files::read(path).split('\n')) {
            try {
                auto record = Json::read<VexoReleaseLogRecord>(line);
                // Prepending reverses the file, so newest first holds only if new records are
                // added at its end. An empty app takes the records of all applications.
                if (app.isEmpty() || record.app.compare(app, Qt::CaseInsensitive) == 0) records.prepend(record);
            } catch (const Json::Error&) {
            }
        }
    } catch (const Platform::Files::Error&) {
    }
    return records;
}

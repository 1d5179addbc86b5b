#pragma once
#include "VexoKit/Texts/CompiledTemplate.h"
#include <QHash>

// One language's texts from all its packs, ready for look-ups from any thread.
class LoadedLanguageCatalog {
public:
    LoadedLanguageCatalog() = default;
    LoadedLanguageCatalog(const QMap<QString, QString>& strings, const QMap<QString, QString>& templates);
    std::optional<QString> lookup(const QString& key, const QString& en) const;
    std::optional<QString> lookupWhole(const QString& key, const QString& en) const; // as it stands in the packs

private:
    // By the hash of the two or three characters that the English text starts or ends with: a few templates each, the
    // most specific first.
    using Index = QHash<size_t, QList<CompiledTemplate>>;

    QHash<QString, QString> m_strings;
    Index m_byPrefix, m_bySuffix;
};

/*
 * Turns slugs and looser spellings into products and back. The table by slug is built from
 * allCases at first use and kept for the life of the process. A name passes through resolve, which
 * reduces it to the shape of a slug, tries the aliases and then falls back on that table; current
 * feeds it what the running program is called. An unknown name gives an empty optional, but
 * reading one from JSON throws.
 */
#include "VexoKit/Identity/VexoAppIdentity.h"
#include <QCoreApplication>
#include <QFileInfo>
#include <QHash>

const QList<VexoAppIdentity>& VexoAppIdentity::allCases() {
    static const QList<VexoAppIdentity> cases = [] {
        QList<VexoAppIdentity> all;
        for (Case identity : Platform::allCases<Case>()) all.append(identity);
        return all;
    }();
    return cases;
}

QString VexoAppIdentity::rawValue() const { return Platform::rawValue(m_case).toLower(); }

std::optional<VexoAppIdentity> VexoAppIdentity::fromRawValue(QStringView slug) {
    static const QHash<QString, VexoAppIdentity> bySlug = [] {
        QHash<QString, VexoAppIdentity> found;
        for (VexoAppIdentity identity : allCases()) found.insert(identity.rawValue(), identity);
        return found;
    }();
    const auto it = bySlug.find(slug.toString());
    return it == bySlug.end() ? std::nullopt : std::optional(*it);
}

std::optional<VexoAppIdentity> VexoAppIdentity::resolve(const QString& name) {
    static const QHash<QString, VexoAppIdentity> aliases{{QStringLiteral("vexotaskplanner"), vexoPlanner},
                                                         {QStringLiteral("vexofocustimer"), vexoFocus},
                                                         {QStringLiteral("vexomusicplayer"), vexoMusic},
                                                         {QStringLiteral("vexomemorytool"), vexoMemory},
                                                         {QStringLiteral("vexomemorymanager"), vexoMemory}};
    // Only the last piece between dots counts: "org.example.vexovm" leaves "vexovm". A name of
    // nothing but dots has no pieces and is taken whole, to end as an empty key.
    const QStringList pieces = name.split(u'.', Qt::SkipEmptyParts);
    QString key;
    // Whole code points are tested, since half of a surrogate pair would not count as a letter.
    // Spaces and hyphens drop out, so "Vexo VM" becomes "vexovm".
    for (const char32_t letter : (pieces.isEmpty() ? name : pieces.last()).toLower().toUcs4())
        if (QChar::isLetterOrNumber(letter) || QChar::isMark(letter)) key += QChar::fromUcs4(letter);
    const auto alias = aliases.find(key);
    return alias == aliases.end() ? fromRawValue(key) : std::optional(*alias);
}

std::optional<VexoAppIdentity> VexoAppIdentity::current() {
    if (const auto identity = resolve(QCoreApplication::applicationName())) return identity;
    return resolve(QFileInfo(QCoreApplication::applicationFilePath()).fileName());
}

VexoAppIdentity Json::Coder<VexoAppIdentity>::read(const QJsonValue& json) {
    const QString slug = Json::decode<QString>(json);
    const auto identity = VexoAppIdentity::fromRawValue(slug);
    if (!identity) throw Json::Error({}, QStringLiteral("\"%1\" isn't a known product").arg(slug));
    return *identity;
}

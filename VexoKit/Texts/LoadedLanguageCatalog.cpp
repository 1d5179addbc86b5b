/*
 * Finds the translation of an English text, first as a whole and then through templates. The
 * constructor fills one table of texts and two indexes of compiled templates, by their beginning
 * or their end; look-ups only read these.
 */
#include "VexoKit/Texts/LoadedLanguageCatalog.h"

LoadedLanguageCatalog::LoadedLanguageCatalog(const QMap<QString, QString>& strings,
                                             const QMap<QString, QString>& templates) {
    // Strings go in second, so they replace a template with the same key. Empty translations count
    // as missing.
    for (const auto* texts : {&templates, &strings})
        for (auto it = texts->begin(); it != texts->end(); ++it)
            if (!it->isEmpty()) m_strings.insert(it.key().normalized(QString::NormalizationForm_C), *it);

    for (auto it = templates.begin(); it != templates.end(); ++it) {
        const auto compiled = it->isEmpty() ? std::nullopt : CompiledTemplate::compile(it.key(), *it);
        if (!compiled) continue;
        // Each template goes into one index at most, the prefix one if it can. A two-character
        // literal is hashed as those two, which is why lookup() tries lengths 3 and 2.
        if (const QStringView first = compiled->firstLiteral(); first.size() >= 2)
            m_byPrefix[qHash(first.left(3))].append(*compiled);
        else if (const QStringView last = compiled->lastLiteral(); last.size() >= 2)
            m_bySuffix[qHash(last.right(3))].append(*compiled);
    }
    for (Index* index : {&m_byPrefix, &m_bySuffix})
        for (auto& list : *index)
            std::stable_sort(list.begin(), list.end(), [](const CompiledTemplate& a, const CompiledTemplate& b) {
                return a.literalWeight() > b.literalWeight();
            });
}

// The same letters may be written as one character or as several.
static QString composed(const QString& en) {
    // Combining marks start at U+0300, so text below that is composed already and needs no copy.
    const bool isPlain = std::all_of(en.begin(), en.end(), [](QChar c) { return c < QChar(0x300); });
    return isPlain ? en : en.normalized(QString::NormalizationForm_C);
}

std::optional<QString> LoadedLanguageCatalog::lookupWhole(const QString& key, const QString& en) const {
    auto it = key.isEmpty() ? m_strings.end() : m_strings.find(key);
    // The keys were stored composed, so a text in another form is found at the third try.
    if (it == m_strings.end()) it = m_strings.find(en);
    if (it == m_strings.end()) it = m_strings.find(composed(en));
    return it == m_strings.end() ? std::nullopt : std::optional(*it);
}

std::optional<QString> LoadedLanguageCatalog::lookup(const QString& key, const QString& en) const {
    if (auto whole = lookupWhole(key, en)) return whole;

    const QString text = composed(en);
    if (text.size() < 3) return {};
    const QStringView view(text);
    const auto search = [&](const Index& index, QStringView ending) -> std::optional<QString> {
        // Different endings may share a hash; apply() compares the literals themselves, so a wrong
        // candidate just doesn't fit.
        if (const auto it = index.find(qHash(ending)); it != index.end())
            for (const auto& candidate : *it)
                if (auto translated = candidate.apply(text)) return translated;
        return {};
    };
    if (!m_byPrefix.isEmpty())
        for (const int length : {3, 2})
            if (auto found = search(m_byPrefix, view.left(length))) return found;
    if (!m_bySuffix.isEmpty())
        for (const int length : {3, 2})
            if (auto found = search(m_bySuffix, view.right(length))) return found;
    return {};
}

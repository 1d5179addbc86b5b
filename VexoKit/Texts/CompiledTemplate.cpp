/*
 * Fits finished English texts to patterns with numbered placeholders and carries the values over
 * into the translation. compile() splits a pattern into its fixed pieces, apply() finds these in a
 * text and cuts out what stands between them, and withValues() puts the cuttings into the target.
 * They are views into the text, so they are used up before apply() returns.
 */
#include "VexoKit/Texts/CompiledTemplate.h"

QString withValues(const QString& text, const QList<QStringView>& values) {
    QString filled;
    qsizetype from = 0;
    // The search runs over the original text, so braces inside an inserted value aren't expanded.
    // A group such as {name}, or a number without a value, stays as written.
    for (qsizetype open = text.indexOf(u'{'); open >= 0; open = text.indexOf(u'{', open + 1)) {
        const qsizetype close = text.indexOf(u'}', open);
        bool isNumber = false;
        const uint value = QStringView(text).mid(open + 1, close - open - 1).toUInt(&isNumber);
        if (!isNumber || value >= size_t(values.size())) continue;
        filled += QStringView(text).sliced(from, open - from);
        filled += values[value];
        from = close + 1;
    }
    return from == 0 ? text : filled.append(QStringView(text).sliced(from));
}

std::optional<CompiledTemplate> CompiledTemplate::compile(const QString& pattern, const QString& target) {
    const QString source = pattern.normalized(QString::NormalizationForm_C);
    CompiledTemplate made;
    qsizetype from = 0;
    // Looks for {0}, then {1} behind it, and so on; a number out of turn stays part of a literal.
    // "Deleted {0} files" gives "Deleted " and " files", with a weight of 14.
    for (;;) {
        const QString placeholder = QStringLiteral("{%1}").arg(made.m_literals.size());
        const qsizetype at = source.indexOf(placeholder, from);
        made.m_literals.append(source.mid(from, at < 0 ? -1 : at - from));
        made.m_weight += made.m_literals.last().size();
        if (at < 0) break;
        from = at + placeholder.size();
    }
    if (made.m_literals.size() < 2 || made.m_weight < 2) return {};

    made.m_target = target;
    return made;
}

// After a word stands a name, as in "Quit {0}". Whole sentences, such as reasons, follow a colon, a quote or a bracket.
static bool canFollow(const QString& literal, QStringView value) {
    const QStringView before = QStringView(literal).trimmed();
    const bool isName = before.isEmpty() || before.last().isLetterOrNumber();
    // last() needs a character, and apply() has refused empty captures by now.
    const bool isSentence = value.contains(u'…') || QStringView(u".!?").contains(value.last());
    return !isName || !value.contains(u' ') || !isSentence;
}

std::optional<QString> CompiledTemplate::apply(const QString& en) const {
    qsizetype from = firstLiteral().size();
    const qsizetype end = en.size() - lastLiteral().size();
    if (end <= from || !en.startsWith(firstLiteral()) || !en.endsWith(lastLiteral())) return {};

    QList<QStringView> captures;
    for (qsizetype i = 1; i < m_literals.size() - 1; ++i) {
        const QString& literal = m_literals[i];
        // The first occurrence counts. Adjacent placeholders leave an empty literal, which gives
        // no place to cut, so the pattern doesn't fit.
        const qsizetype at = literal.isEmpty() ? -1 : en.indexOf(literal, from);
        if (at <= from || at + literal.size() > end) return {};
        captures.append(QStringView(en).sliced(from, at - from));
        from = at + literal.size();
    }
    if (from >= end) return {};
    captures.append(QStringView(en).sliced(from, end - from));
    for (qsizetype i = 0; i < captures.size(); ++i)
        if (!canFollow(m_literals[i], captures[i])) return {};

    return withValues(m_target, captures);
}

#pragma once
#include <QList>
#include <QString>
#include <optional>

// With the values in place of {0}, {1} and so on.
QString withValues(const QString& text, const QList<QStringView>& values);

// A text from outside comes finished, as "Deleted 3 files", and no pack can hold all such. For them an entry like
// "Deleted {0} files": "{0} Dateien gelöscht" is a pattern: it fits a text that has the same words around the values,
// and what stands between them goes into the translation.
class CompiledTemplate {
public:
    // Nothing for a pattern without placeholders, or with next to no text around them.
    static std::optional<CompiledTemplate> compile(const QString& source, const QString& target);

    std::optional<QString> apply(const QString& en) const; // nothing where the pattern doesn't fit

    const QString& firstLiteral() const { return m_literals.first(); }
    const QString& lastLiteral() const { return m_literals.last(); }
    qsizetype literalWeight() const { return m_weight; }

private:
    QList<QString> m_literals; // the English text around and between the values
    qsizetype m_weight = 0;
    QString m_target;
};

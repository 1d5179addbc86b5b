/*
 * Picks texts and objects out of JSON whose shape isn't certain, and shortens texts by whole
 * characters. Wrong types give nothing or an empty list, and content builds on the other helpers.
 */
#include "VexoKit/AI/Chat/ChatJson.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QTextBoundaryFinder>

namespace ChatJson {

std::optional<QJsonObject> object(const QByteArray& bytes) {
    const QJsonDocument document = QJsonDocument::fromJson(bytes);
    return document.isObject() ? std::optional(document.object()) : std::nullopt;
}

std::optional<QString> firstText(std::initializer_list<QJsonValue> candidates) {
    for (const QJsonValue& candidate : candidates)
        if (candidate.isString()) return candidate.toString();
    return {};
}

QList<QJsonObject> objects(const QJsonValue& list) {
    QList<QJsonObject> found;
    for (const QJsonValue element : list.toArray()) {
        // One stray element discards the whole list, the objects already found included.
        if (!element.isObject()) return {};
        found.append(element.toObject());
    }
    return found;
}

std::optional<QString> content(const QJsonValue& content, const QString& separator) {
    if (!content.isArray()) return firstText({content});
    QStringList texts;
    for (const QJsonObject& part : objects(content))
        if (const auto text = firstText({part["text"]})) texts.append(*text);
    // An array always gives a text, though an empty one if no part has any.
    return texts.join(separator);
}

QString firstCharacters(const QString& text, qsizetype count) {
    // size() counts UTF-16 units, never fewer than the characters, so a short text needs no
    // search.
    if (text.size() <= count) return text;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    // For "e", a combining accent, "x" and "y", a count of 2 stops after three units and keeps the
    // accent.
    while (count-- > 0)
        if (finder.toNextBoundary() < 0) return text;
    return text.left(finder.position());
}

} // namespace ChatJson

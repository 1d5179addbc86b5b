#pragma once
#include <QJsonObject>
#include <optional>

// Servers differ in what they send, so their JSON is read leniently: what has another type counts as absent.
namespace ChatJson {

std::optional<QJsonObject> object(const QByteArray& bytes);
std::optional<QString> firstText(std::initializer_list<QJsonValue> candidates);
QList<QJsonObject> objects(const QJsonValue& list); // none unless every element is one

// The content of a message: a text, or parts whose texts are joined.
std::optional<QString> content(const QJsonValue& content, const QString& separator);

// As a reader counts them: no letter is parted from its accent.
QString firstCharacters(const QString& text, qsizetype count);

} // namespace ChatJson

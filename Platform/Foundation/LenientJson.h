#pragma once
#include <QJsonObject>
#include <optional>

// Strangers differ in what they send. Where no record of ours is expected, their JSON is read leniently: what has
// another type counts as absent.
namespace LenientJson {

QJsonObject object(const QByteArray& bytes); // empty where there is none
std::optional<QString> firstText(std::initializer_list<QJsonValue> candidates);
QList<QJsonObject> objects(const QJsonValue& list); // none unless every element is one

} // namespace LenientJson

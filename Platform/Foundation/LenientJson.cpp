/*
 * Reads JSON without ever reporting a fault: what is missing or has another type comes back empty.
 */
#include "Platform/Foundation/LenientJson.h"
#include <QJsonArray>
#include <QJsonDocument>

namespace LenientJson {

QJsonObject object(const QByteArray& bytes) { return QJsonDocument::fromJson(bytes).object(); }

std::optional<QString> firstText(std::initializer_list<QJsonValue> candidates) {
    for (const QJsonValue& candidate : candidates)
        if (candidate.isString()) return candidate.toString();
    return {};
}

QList<QJsonObject> objects(const QJsonValue& list) {
    QList<QJsonObject> found;
    for (const QJsonValue element : list.toArray()) {
        // One wrong element drops the whole list: two objects and a number give none, not two.
        if (!element.isObject()) return {};
        found.append(element.toObject());
    }
    return found;
}

} // namespace LenientJson

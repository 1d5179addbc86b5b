#pragma once
#include "Platform/Foundation/Json.h"

// Any JSON value, with readers that forgive what models get wrong: a number in quotes, "yes" for true.
class AnySendableValue {
public:
    using Map = QMap<QString, AnySendableValue>;

    AnySendableValue() = default; // null
    static AnySendableValue fromFoundation(const QJsonValue& json);
    static Map mapFrom(const QJsonObject& json);
    static QJsonObject objectFrom(const Map& map);
    const QJsonValue& toFoundation() const { return m_json; }

    std::optional<QString> stringValue() const;
    std::optional<bool> boolValue() const;
    std::optional<qint64> intValue() const;
    bool operator==(const AnySendableValue&) const = default;

private:
    QJsonValue m_json;
};

// It is stored under the name of its kind: {"number": {"_0": 1}}.
template<> struct Json::Coder<AnySendableValue> {
    static QJsonValue write(const AnySendableValue& value);
    static AnySendableValue read(const QJsonValue& json);
};

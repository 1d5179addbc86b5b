/*
 * Wraps a JSON value so that it can be read leniently and stored with its kind spelled out. Plain
 * JSON comes in through fromFoundation() and goes out through toFoundation(), while the coder adds
 * a tag on writing and takes it off on reading. Arrays and objects recurse through the coder, so
 * their elements are tagged too.
 */
#include "VexoKit/AI/Agent/AnySendableValue.h"
#include <QLocale>
#include <QRegularExpression>

QJsonObject AnySendableValue::objectFrom(const Map& map) {
    QJsonObject object;
    for (const auto& [key, value] : map.asKeyValueRange()) object.insert(key, value.toFoundation());
    return object;
}

AnySendableValue AnySendableValue::fromFoundation(const QJsonValue& json) {
    AnySendableValue value;
    // An undefined value, such as the lookup of a missing key gives, becomes null, so the writer
    // below never meets it.
    if (!json.isUndefined()) value.m_json = json;
    return value;
}

AnySendableValue::Map AnySendableValue::mapFrom(const QJsonObject& json) {
    Map map;
    for (auto it = json.begin(); it != json.end(); ++it) map.insert(it.key(), fromFoundation(it.value()));
    return map;
}

std::optional<QString> AnySendableValue::stringValue() const {
    if (m_json.isString()) return m_json.toString();
    if (m_json.isBool()) return m_json.toBool() ? "true" : "false";
    if (!m_json.isDouble()) return {};
    const double number = m_json.toDouble();
    // Whole numbers are printed as integers: 3.0 gives "3", while 2.5 is cut to 2, differs and
    // gives "2.5".
    if (const auto whole = intValue(); whole && double(*whole) == number) return QString::number(*whole);
    return QString::number(number, 'g', QLocale::FloatingPointShortest);
}

std::optional<bool> AnySendableValue::boolValue() const {
    if (m_json.isBool()) return m_json.toBool();
    // Any string outside this list is false, while numbers, null and containers give nothing.
    if (m_json.isString()) return QStringList{"true", "1", "yes"}.contains(m_json.toString().toLower());
    return {};
}

std::optional<qint64> AnySendableValue::intValue() const {
    if (m_json.isDouble()) {
        const double number = m_json.toDouble();
        // The upper bound is exclusive because 2^63 is one more than a qint64 holds. A fraction is
        // dropped, so 2.9 gives 2.
        return number >= -0x1p63 && number < 0x1p63 ? std::optional(qint64(number)) : std::nullopt;
    }
    // The conversion tolerates surrounding spaces, which this pattern refuses: "42" passes and "
    // 42" does not. Values that are neither numbers nor strings read as empty text and fail to
    // convert.
    static const QRegularExpression digits(R"(\A[+-]?[0-9]+\z)");
    bool fits = false;
    const qint64 number = m_json.toString().toLongLong(&fits);
    return fits && digits.match(m_json.toString()).hasMatch() ? std::optional(number) : std::nullopt;
}

QJsonValue Json::Coder<AnySendableValue>::write(const AnySendableValue& value) {
    const auto tagged = [](const QString& kind, const QJsonValue& payload) {
        return QJsonObject{{kind, QJsonObject{{"_0", payload}}}};
    };
    const QJsonValue& json = value.toFoundation();
    if (json.isString()) return tagged("string", json);
    if (json.isDouble()) return tagged("number", json);
    if (json.isBool()) return tagged("bool", json);
    if (json.isObject()) return tagged("object", encode(AnySendableValue::mapFrom(json.toObject())));
    if (json.isNull()) return QJsonObject{{"null", QJsonObject()}};
    // Only an array is left here: [1] becomes {"array": {"_0": [{"number": {"_0": 1}}]}}.
    QJsonArray elements;
    for (const QJsonValue element : json.toArray()) elements.append(write(AnySendableValue::fromFoundation(element)));
    return tagged("array", elements);
}

static QJsonValue untagged(const QString& kind, const QJsonValue& payload) {
    if (kind == u"string") return Json::decode<QString>(payload);
    if (kind == u"number") return Json::decode<double>(payload);
    if (kind == u"bool") return Json::decode<bool>(payload);
    if (kind == u"object") return AnySendableValue::objectFrom(Json::decode<AnySendableValue::Map>(payload));
    QJsonArray elements;
    for (const auto& element : Json::decode<QList<AnySendableValue>>(payload)) elements.append(element.toFoundation());
    return elements;
}

AnySendableValue Json::Coder<AnySendableValue>::read(const QJsonValue& json) {
    const auto object = decode<QJsonObject>(json);
    QStringList kinds{"string", "number", "bool", "array", "object", "null"};
    // Unknown keys beside the kind are ignored; no kind, or two at once, is an error.
    kinds.removeIf([&](const QString& kind) { return !object.contains(kind); });
    if (kinds.size() != 1) throw Error({}, "Invalid number of keys found, expected one.");
    const QString kind = kinds.first();
    try {
        const auto inner = decode<QJsonObject>(object[kind]);
        return kind == u"null" ? AnySendableValue() : AnySendableValue::fromFoundation(untagged(kind, inner["_0"]));
    } catch (const Error& error) {
        throw error.within(kind);
    }
}

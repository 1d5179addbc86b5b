#include "Platform/Foundation/Json.h"

namespace Json {

// A date that isn't set or lies outside the years 1 to 9999 must not make the file unreadable.
QString dateText(const QDateTime& date) {
    const qint64 seconds = date.isValid() ? qBound(-62'135'596'800, date.toSecsSinceEpoch(), 253'402'300'799) : 0;
    return QDateTime::fromSecsSinceEpoch(seconds, Qt::UTC).toString(Qt::ISODate);
}

std::optional<QDateTime> dateFromText(QStringView text) {
    static const QRegularExpression form(
        QStringLiteral("^\\d{4}-\\d\\d-\\d\\dT\\d\\d:\\d\\d:\\d\\d(Z|[+-]\\d\\d:?\\d\\d)$"));
    if (!form.match(text.toString()).hasMatch()) return {};
    const QDateTime date = QDateTime::fromString(text.toString(), Qt::ISODate).toUTC();
    return date.isValid() ? std::optional(date) : std::nullopt;
}

QByteArray document(const QJsonValue& value, bool pretty) {
    const auto format = pretty ? QJsonDocument::Indented : QJsonDocument::Compact;
    QByteArray bytes;
    if (value.isObject())
        bytes = QJsonDocument(value.toObject()).toJson(format);
    else if (value.isArray())
        bytes = QJsonDocument(value.toArray()).toJson(format);
    else {
        bytes = QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact);
        bytes = bytes.mid(1, bytes.size() - 2);
    }
    return bytes.replace('/', "\\/"); // a slash stands only inside texts
}

QJsonValue parse(const QByteArray& bytes) {
    QJsonParseError error;
    const QJsonDocument parsed = QJsonDocument::fromJson(bytes, &error);
    if (error.error != QJsonParseError::NoError)
        throw Error({}, QStringLiteral("no JSON: %1 at byte %2").arg(error.errorString()).arg(error.offset));
    return parsed.isArray() ? QJsonValue(parsed.array()) : QJsonValue(parsed.object());
}

void Detail::wrongType(const char* expected) {
    throw Error({}, QStringLiteral("expected %1").arg(QLatin1StringView(expected)));
}

} // namespace Json

#pragma once
#include "Platform/Foundation/Enum.h"
#include "Platform/Foundation/Error.h"
#include <QDateTime>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMap>
#include <QUrl>
#include <QUuid>
#include <concepts>
#include <limits>

// The one JSON coder of stored and sent records. A record lists its fields once:
//
//   struct Disk {
//       QUuid id;
//       int sizeGB = 8;
//       std::optional<QString> label;
//       bool operator==(const Disk&) const = default;
//       static void fields(auto& f) {
//           f.required("id", &Disk::id);
//           f.field("sizeGB", &Disk::sizeGB);   // absent or null: keeps its default
//           f.field("label", &Disk::label);     // holds nothing: left out when written
//       }
//   };
//
// Keys of no field are ignored, types are strict, and an error names the place: "machines[3].disks[0].sizeGB".
namespace Json {

class Error : public Platform::Error {
public:
    Error(const QString& place, const QString& problem)
        : Platform::Error(place.isEmpty() ? problem : place + QStringLiteral(": ") + problem)
        , m_place(place)
        , m_problem(problem) {}
    const QString& place() const { return m_place; }
    Error within(const QString& outer) const {
        const bool joined = m_place.isEmpty() || m_place.startsWith(u'[');
        return {outer + (joined ? QString() : QStringLiteral(".")) + m_place, m_problem};
    }

private:
    QString m_place, m_problem;
};

template<class T> QJsonValue encode(const T& value);
template<class T> T decode(const QJsonValue& json);

QString dateText(const QDateTime& date);                   // 2026-01-31T09:30:00Z
std::optional<QDateTime> dateFromText(QStringView text);   // whole seconds only
QByteArray document(const QJsonValue& value, bool pretty); // keys sorted, "/" written as "\/"
QJsonValue parse(const QByteArray& bytes);                 // throws Error

// For a type that has no field list: specialise with `write` and `read`.
template<class T> struct Coder;

namespace Detail {

template<class T> struct Kind { static constexpr bool optional = false, list = false, map = false; };
template<class T> struct Kind<std::optional<T>> {
    static constexpr bool optional = true, list = false, map = false;
    using Inner = T;
};
template<class T> struct Kind<QList<T>> {
    static constexpr bool optional = false, list = true, map = false;
    using Inner = T;
};
template<class T> struct Kind<QMap<QString, T>> {
    static constexpr bool optional = false, list = false, map = true;
    using Inner = T;
};

template<class T> struct Writer {
    const T& record;
    QJsonObject object;
    template<class M, class... Fallback> void field(const char* key, M T::*member, Fallback&&...) {
        const M& value = record.*member;
        if constexpr (Kind<M>::optional) {
            if (value) object.insert(QLatin1StringView(key), encode(*value));
        } else {
            object.insert(QLatin1StringView(key), encode(value));
        }
    }
    template<class M> void required(const char* key, M T::*member) { field(key, member); }
    template<class F> void then(F&&) {}
};

template<class T> struct Reader {
    T& record;
    const QJsonObject& object;

    template<class M> bool take(const char* key, M T::*member) {
        const QJsonValue value = object.value(QLatin1StringView(key));
        if (value.isUndefined() || value.isNull()) return false;
        try {
            if constexpr (Kind<M>::optional)
                record.*member = decode<typename Kind<M>::Inner>(value);
            else
                record.*member = decode<M>(value);
        } catch (const Error& error) {
            throw error.within(QString::fromLatin1(key));
        }
        return true;
    }
    template<class M> void required(const char* key, M T::*member) {
        if (!take(key, member)) throw Error(QString::fromLatin1(key), QStringLiteral("is missing"));
    }
    template<class M> void field(const char* key, M T::*member) { take(key, member); }
    // The default of an absent key may depend on the fields read before it.
    template<class M, class F> void field(const char* key, M T::*member, F&& fallback) {
        if (!take(key, member)) record.*member = fallback(std::as_const(record));
    }
    // Runs once all fields above are read; writing skips it.
    template<class F> void then(F&& finish) { finish(record); }
};

[[noreturn]] void wrongType(const char* expected);

} // namespace Detail

template<class T>
concept Record = requires(Detail::Writer<T>& w) {
    T::fields(w);
};
template<class T>
concept Coded = requires(const QJsonValue& v) {
    Coder<T>::read(v);
};

template<class T> QJsonValue encode(const T& value) {
    using namespace Detail;
    if constexpr (Coded<T>)
        return Coder<T>::write(value);
    else if constexpr (Record<T>) {
        Writer<T> writer{value, {}};
        T::fields(writer);
        return writer.object;
    } else if constexpr (std::is_enum_v<T>)
        return Platform::rawValue(value);
    else if constexpr (std::same_as<T, QUuid>)
        return value.toString(QUuid::WithoutBraces).toUpper();
    else if constexpr (std::same_as<T, QDateTime>)
        return dateText(value);
    else if constexpr (std::same_as<T, QUrl>)
        return value.toString(QUrl::FullyEncoded);
    else if constexpr (std::same_as<T, QByteArray>)
        return QString::fromLatin1(value.toBase64());
    else if constexpr (std::integral<T> && !std::same_as<T, bool>)
        return qint64(value);
    else if constexpr (Kind<T>::list) {
        QJsonArray array;
        for (const auto& item : value) array.append(encode(item));
        return array;
    } else if constexpr (Kind<T>::map) {
        QJsonObject object;
        for (auto it = value.begin(); it != value.end(); ++it) object.insert(it.key(), encode(it.value()));
        return object;
    } else
        return QJsonValue(value);
}

template<class T> T decode(const QJsonValue& json) {
    using namespace Detail;
    if constexpr (Coded<T>)
        return Coder<T>::read(json);
    else if constexpr (Record<T>) {
        if (!json.isObject()) wrongType("an object");
        T record{};
        const QJsonObject object = json.toObject();
        Reader<T> reader{record, object};
        T::fields(reader);
        return record;
    } else if constexpr (std::same_as<T, QJsonValue>)
        return json;
    else if constexpr (std::same_as<T, QJsonObject>) {
        if (!json.isObject()) wrongType("an object");
        return json.toObject();
    } else if constexpr (std::same_as<T, bool>) {
        if (!json.isBool()) wrongType("true or false");
        return json.toBool();
    } else if constexpr (std::integral<T>) {
        constexpr qint64 odd = std::numeric_limits<qint64>::min() + 1;
        const qint64 number = json.isDouble() ? json.toInteger(odd) : odd;
        if (number == odd || !std::in_range<T>(number)) wrongType("a whole number in range");
        return T(number);
    } else if constexpr (std::floating_point<T>) {
        if (!json.isDouble()) wrongType("a number");
        return T(json.toDouble());
    } else if constexpr (Kind<T>::list) {
        if (!json.isArray()) wrongType("a list");
        const QJsonArray array = json.toArray();
        T list;
        list.reserve(array.size());
        for (qsizetype i = 0; i < array.size(); ++i) {
            try {
                list.append(decode<typename Kind<T>::Inner>(array.at(i)));
            } catch (const Error& error) {
                throw error.within(QStringLiteral("[%1]").arg(i));
            }
        }
        return list;
    } else if constexpr (Kind<T>::map) {
        if (!json.isObject()) wrongType("an object");
        const QJsonObject object = json.toObject();
        T map;
        for (auto it = object.begin(); it != object.end(); ++it) {
            try {
                map.insert(it.key(), decode<typename Kind<T>::Inner>(it.value()));
            } catch (const Error& error) {
                throw error.within(it.key());
            }
        }
        return map;
    } else {
        if (!json.isString()) wrongType("a text");
        const QString text = json.toString();
        if constexpr (std::is_enum_v<T>) {
            const auto value = Platform::fromRawValue<T>(text);
            if (!value) throw Error({}, QStringLiteral("\"%1\" is no known value").arg(text));
            return *value;
        } else if constexpr (std::same_as<T, QUuid>) {
            const QUuid id = text.size() == 36 ? QUuid::fromString(text) : QUuid();
            if (id.isNull() && text != QUuid().toString(QUuid::WithoutBraces)) wrongType("an identifier");
            return id;
        } else if constexpr (std::same_as<T, QDateTime>) {
            const auto date = dateFromText(text);
            if (!date) wrongType("a date");
            return *date;
        } else if constexpr (std::same_as<T, QUrl>) {
            const QUrl url(text, QUrl::StrictMode);
            if (!url.isValid()) wrongType("an address");
            return url;
        } else if constexpr (std::same_as<T, QByteArray>) {
            const auto bytes = QByteArray::fromBase64Encoding(text.toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
            if (!bytes) wrongType("base64 data");
            return *bytes;
        } else {
            static_assert(std::same_as<T, QString>, "no JSON form for this type");
            return text;
        }
    }
}

struct WriteOptions {
    bool pretty = true;
};
template<class T> QByteArray write(const T& value, WriteOptions options = {}) {
    return document(encode(value), options.pretty);
}
template<class T> T read(const QByteArray& bytes) { return decode<T>(parse(bytes)); }

} // namespace Json

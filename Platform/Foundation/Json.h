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
// What the program keeps between runs is read and written by a StoredDocument, at the end of this file.
namespace Json {

class Error : public Platform::Error {
public:
    Error(const QString& place, const QString& problem, const QString& detail = {})
        : Platform::Error(place.isEmpty() ? problem : place + QStringLiteral(": ") + problem, detail)
        , m_place(place)
        , m_problem(problem) {}
    const QString& place() const { return m_place; }
    Error within(const QString& outer) const {
        const bool joined = m_place.isEmpty() || m_place.startsWith(u'[');
        return {outer + (joined ? QString() : QStringLiteral(".")) + m_place, m_problem, detail()};
    }

private:
    QString m_place, m_problem;
};

template<class T> QJsonValue encode(const T& value);
// With a list to note it in, what can't be read is passed over: a field keeps its default, and a record that can't be
// without that field is left out of its list.
struct Unread {
    Error problem;
    QJsonValue value;
    QStringList way; // to the value: keys, and records' identifiers; empty for what a list lacks
};
template<class T> T decode(const QJsonValue& json, QList<Unread>* unread = nullptr);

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

QString identifierOf(const QJsonValue& record);        // empty where it has none
void note(QList<Unread>& unread, const Unread& value); // throws its problem where there are too many

// Decodes a part of something: whatever is wrong in there is told with its place.
template<class T>
T decodePart(const QJsonValue& json, const QString& place, const QString& step, QList<Unread>* unread) {
    QList<Unread> inside;
    try {
        T value = decode<T>(json, unread ? &inside : nullptr);
        for (const Unread& part : inside)
            note(*unread, {part.problem.within(place), part.value, QStringList(step) + part.way});
        return value;
    } catch (const Error& error) {
        throw error.within(place);
    }
}

template<class T> struct Reader {
    T& record;
    const QJsonObject& object;
    QList<Unread>* unread;

    template<class M> bool take(const char* key, M T::*member) {
        const QString name = QString::fromLatin1(key);
        const QJsonValue value = object.value(name);
        if (value.isUndefined() || value.isNull()) return false;
        if constexpr (Kind<M>::optional)
            record.*member = decodePart<typename Kind<M>::Inner>(value, name, name, unread);
        else
            record.*member = decodePart<M>(value, name, name, unread);
        return true;
    }
    template<class M> bool takeReadable(const char* key, M T::*member) {
        try {
            return take(key, member);
        } catch (const Error& error) {
            // All records of a list would be gone with its next change.
            if (!unread || Kind<M>::list || Kind<M>::map) throw;
            const QString name = QString::fromLatin1(key);
            note(*unread, {error, object.value(name), {name}});
            return false;
        }
    }
    template<class M> void required(const char* key, M T::*member) {
        if (!take(key, member)) throw Error(QString::fromLatin1(key), Platform::translated("is missing"));
    }
    template<class M> void field(const char* key, M T::*member) { takeReadable(key, member); }
    // The default of an absent key may depend on the fields read before it.
    template<class M, class F> void field(const char* key, M T::*member, F&& fallback) {
        if (!takeReadable(key, member)) record.*member = fallback(std::as_const(record));
    }
    // Runs once all fields named before it are read; writing skips it.
    template<class F> void then(F&& finish) { finish(record); }
};

struct FieldCounter {
    size_t count = 0;
    void field(auto&&...) { ++count; }
    void required(auto&&...) { ++count; }
    void then(auto&&) {}
};
struct Anything {
    template<class T> operator T() const;
};
struct AnyOptional { // which would try to make its content of Anything
    template<class T> operator std::optional<T>() const;
};
template<class T, class... Members> consteval size_t memberCount() {
    if constexpr (requires { T{Members()..., AnyOptional()}; })
        return memberCount<T, Members..., AnyOptional>();
    else if constexpr (requires { T{Members()..., Anything()}; })
        return memberCount<T, Members..., Anything>();
    else
        return sizeof...(Members);
}
// For the tests of stored records: a member without its line in fields() is lost in silence.
template<class T> bool listsEveryMember() {
    FieldCounter counter;
    T::fields(counter);
    return counter.count == memberCount<T>();
}

[[noreturn]] void wrongType(const char* problem);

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

template<class T> T decode(const QJsonValue& json, QList<Unread>* unread) {
    using namespace Detail;
    if constexpr (Coded<T>)
        return Coder<T>::read(json);
    else if constexpr (Record<T>) {
        if (!json.isObject()) wrongType("expected an object");
        T record{};
        const QJsonObject object = json.toObject();
        Reader<T> reader{record, object, unread};
        T::fields(reader);
        return record;
    } else if constexpr (std::same_as<T, QJsonValue>)
        return json;
    else if constexpr (std::same_as<T, QJsonObject>) {
        if (!json.isObject()) wrongType("expected an object");
        return json.toObject();
    } else if constexpr (std::same_as<T, bool>) {
        if (!json.isBool()) wrongType("expected true or false");
        return json.toBool();
    } else if constexpr (std::integral<T>) {
        constexpr qint64 odd = std::numeric_limits<qint64>::min() + 1;
        const qint64 number = json.isDouble() ? json.toInteger(odd) : odd;
        if (number == odd || !std::in_range<T>(number)) wrongType("expected a whole number in range");
        return T(number);
    } else if constexpr (std::floating_point<T>) {
        if (!json.isDouble()) wrongType("expected a number");
        return T(json.toDouble());
    } else if constexpr (Kind<T>::list) {
        if (!json.isArray()) wrongType("expected a list");
        const QJsonArray array = json.toArray();
        T list;
        list.reserve(array.size());
        for (qsizetype i = 0; i < array.size(); ++i) {
            try {
                list.append(decodePart<typename Kind<T>::Inner>(array[i], QStringLiteral("[%1]").arg(i),
                                                                identifierOf(array[i]), unread));
            } catch (const Error& error) {
                if (!unread) throw;
                note(*unread, {error, array[i], {QString()}});
            }
        }
        return list;
    } else if constexpr (Kind<T>::map) {
        if (!json.isObject()) wrongType("expected an object");
        const QJsonObject object = json.toObject();
        T map;
        for (auto it = object.begin(); it != object.end(); ++it) {
            try {
                map.insert(it.key(), decodePart<typename Kind<T>::Inner>(it.value(), it.key(), it.key(), unread));
            } catch (const Error& error) {
                if (!unread) throw;
                note(*unread, {error, it.value(), {it.key()}});
            }
        }
        return map;
    } else {
        if (!json.isString()) wrongType("expected a text");
        const QString text = json.toString();
        if constexpr (std::is_enum_v<T>) {
            const auto value = Platform::fromRawValue<T>(text);
            if (!value) throw Error({}, Platform::translated("\"%1\" isn't a known value").arg(text));
            return *value;
        } else if constexpr (std::same_as<T, QUuid>) {
            const QUuid id = text.size() == 36 ? QUuid::fromString(text) : QUuid();
            if (id.isNull() && text != QUuid().toString(QUuid::WithoutBraces)) wrongType("expected an identifier");
            return id;
        } else if constexpr (std::same_as<T, QDateTime>) {
            const auto date = dateFromText(text);
            if (!date) wrongType("expected a date");
            return *date;
        } else if constexpr (std::same_as<T, QUrl>) {
            const QUrl url(text, QUrl::StrictMode);
            if (!url.isValid()) wrongType("expected an address");
            return url;
        } else if constexpr (std::same_as<T, QByteArray>) {
            const auto bytes = QByteArray::fromBase64Encoding(text.toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
            if (!bytes) wrongType("expected base64 data");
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

// What the program keeps between runs, and what another version of it may have written. A value that can't be read
// costs its own field or record, and is written again as it was until somebody changes that field. Keys of no field are
// written again for as long as their record is there.
class StoredDocument {
public:
    template<class T> T read(const QByteArray& bytes) {
        const QJsonValue stored = parse(bytes);
        QList<Unread> unread;
        const T value = decode<T>(stored, &unread);
        keep(unread, stored, encode(value));
        return value;
    }
    template<class T> QByteArray write(const T& value) { return document(withKept(encode(value)), true); }
    QStringList problems() const; // one for each value that isn't read

private:
    struct Kept : Unread {
        QJsonValue standIn; // what the program has in its place
    };
    void keep(const QList<Unread>& unread, const QJsonValue& stored, const QJsonValue& document);
    QJsonValue withKept(QJsonValue document);

    QList<Kept> m_kept;
    QJsonValue m_stored, m_known; // the document as it was read, and without its keys of no field; null if it had none
};

} // namespace Json

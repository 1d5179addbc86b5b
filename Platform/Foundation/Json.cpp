/*
 * Writes and reads JSON, and keeps what wasn't understood in a stored document from being lost
 * when it is saved again. StoredDocument::keep() remembers the values that couldn't be read, with
 * the way to each, and the keys that are unknown; withKept() puts both into a later state of the
 * document. A way leads through objects by key and through arrays by a record's id, so records may
 * change their order meanwhile.
 */
#include "Platform/Foundation/Json.h"

namespace Json {

// A date that isn't set or lies outside the years 1 to 9999 must not make the file unreadable.
QString dateText(const QDateTime& date) {
    // Dates outside are moved to the nearer end; an invalid one becomes 1970-01-01T00:00:00Z.
    const qint64 seconds = date.isValid() ? qBound(-62'135'596'800, date.toSecsSinceEpoch(), 253'402'300'799) : 0;
    return QDateTime::fromSecsSinceEpoch(seconds, Qt::UTC).toString(Qt::ISODate);
}

std::optional<QDateTime> dateFromText(QStringView text) {
    // The zone is required, since Qt takes a text without one for local time.
    // 2024-05-01T10:00:00+02:00 comes back as 08:00 UTC; a 30th of February fits the form but
    // fails the check for validity.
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
        // QJsonDocument holds only an object or an array, so a single value goes into an array
        // that then loses its brackets: [5] becomes 5.
        bytes = QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact);
        bytes = bytes.mid(1, bytes.size() - 2);
    }
    return bytes.replace('/', "\\/"); // a slash stands only inside texts
}

QJsonValue parse(const QByteArray& bytes) {
    QJsonParseError error;
    const QJsonDocument parsed = QJsonDocument::fromJson(bytes, &error);
    if (error.error != QJsonParseError::NoError)
        throw Error({}, Platform::translated("not valid JSON, from byte %1 on").arg(error.offset), error.errorString());
    return parsed.isArray() ? QJsonValue(parsed.array()) : QJsonValue(parsed.object());
}

void Detail::wrongType(const char* problem) { throw Error({}, Platform::translated(problem)); }

QString Detail::identifierOf(const QJsonValue& record) {
    return record[QStringLiteral("id")].toString().toCaseFolded(); // in upper case, a stranger's text may get longer
}

// Each takes a kilobyte, and a look at all others: a stranger's record could hold millions.
void Detail::note(QList<Unread>& unread, const Unread& value) {
    if (unread.size() == 10'000) throw Error({}, value.problem.text());
    unread.append(value);
}

// ------------------------------------------------------------------------------------------------ stored documents
static qsizetype indexOf(const QString& identifier, const QJsonArray& records) {
    // A record without an id is never found; of two with the same id, the first is.
    for (qsizetype i = 0; !identifier.isEmpty() && i < records.size(); ++i)
        if (Detail::identifierOf(records[i]) == identifier) return i;
    return -1;
}

static QJsonValue part(QJsonValue whole, const QStringList& way) {
    // A step that leads nowhere gives undefined, and so do those after it.
    for (const QString& step : way) whole = whole.isArray() ? whole[indexOf(step, whole.toArray())] : whole[step];
    return whole;
}

static QJsonValue withPart(const QJsonValue& whole, const QStringList& way, const QJsonValue& value) {
    if (way.isEmpty()) return value;
    const QString& step = way.first();
    if (whole.isArray()) {
        QJsonArray records = whole.toArray();
        const qsizetype i = indexOf(step, records);
        // withKept() drops values whose surroundings are gone, so what is missing here is the
        // record itself; it goes to the end.
        if (i < 0)
            records.append(value);
        else
            records[i] = withPart(records[i], way.mid(1), value);
        return records;
    }
    QJsonObject object = whole.toObject();
    object[step] = withPart(object[step], way.mid(1), value);
    return object;
}

// Gives `now` what `stored` has under keys that `known` lacks.
static QJsonValue withUnknownKeys(const QJsonValue& now, const QJsonValue& stored, const QJsonValue& known) {
    if (now.isArray() && stored.isArray()) {
        QHash<QString, QJsonValue> before, understood;
        for (const QJsonValue record : stored.toArray()) before.insert(Detail::identifierOf(record), record);
        for (const QJsonValue record : known.toArray()) understood.insert(Detail::identifierOf(record), record);
        QJsonArray records;
        // Only the records of now are gone through, so a deleted one doesn't come back. One
        // without an id can't be matched and stays as it is.
        for (const QJsonValue record : now.toArray()) {
            const QString id = Detail::identifierOf(record);
            records.append(id.isEmpty() ? record : withUnknownKeys(record, before.value(id), understood.value(id)));
        }
        return records;
    }
    if (!now.isObject() || !stored.isObject()) return now;
    const QJsonObject before = stored.toObject(), understood = known.toObject();
    QJsonObject object = now.toObject();
    // With stored {a: 1, x: 2} and known {a: 1}, {a: 5} becomes {a: 5, x: 2}, while {} becomes {x:
    // 2}: a was understood, so its absence is a deletion.
    for (auto entry = before.begin(); entry != before.end(); ++entry)
        if (object.contains(entry.key()))
            object[entry.key()] = withUnknownKeys(object[entry.key()], entry.value(), understood[entry.key()]);
        else if (!understood.contains(entry.key()) && !entry.value().isNull())
            object.insert(entry.key(), entry.value());
    return object;
}

void StoredDocument::keep(const QList<Unread>& unread, const QJsonValue& stored, const QJsonValue& document) {
    m_kept.clear();
    for (const Unread& value : unread) m_kept.append({value, part(document, value.way)});
    // Cleared first, as withKept() would otherwise mix in the keys of the document before.
    m_stored = m_known = {};
    const QJsonValue known = withKept(document);
    // Where nothing would be added, the stored document needn't be held in memory.
    if (withUnknownKeys(known, stored, known) == known) return;
    m_stored = stored;
    m_known = known;
}

QJsonValue StoredDocument::withKept(QJsonValue document) {
    // A value goes back only while its place still holds what it held at keep(). Once dropped it
    // is gone for good, even if the place changes back, so each call depends on those before it.
    m_kept.removeIf([&](const Kept& kept) {
        const bool isRecordGone = part(document, kept.way.first(kept.way.size() - 1)).isUndefined();
        return isRecordGone || part(document, kept.way) != kept.standIn;
    });
    // This comes before the unknown keys because m_known was made with these values in place too.
    for (const Kept& kept : m_kept) document = withPart(document, kept.way, kept.value);
    return m_stored.isNull() ? document : withUnknownKeys(document, m_stored, m_known);
}

QStringList StoredDocument::problems() const {
    QStringList texts;
    // Values that withKept() has dropped are no longer reported.
    for (const Kept& kept : m_kept) texts.append(kept.problem.text());
    return texts;
}

} // namespace Json

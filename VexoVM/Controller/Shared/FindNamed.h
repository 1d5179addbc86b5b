#pragma once
#include <QList>
#include <QUuid>
#include <optional>

// The record that a link means. A whole name counts for more than a part of one: "Point 1" is not "Point 10".
template<class Record> std::optional<Record> findNamed(const QList<Record>& records, const QString& nameOrID) {
    const QUuid id = QUuid::fromString(nameOrID);
    for (const Record& record : records)
        if (id.isNull() ? record.name.compare(nameOrID, Qt::CaseInsensitive) == 0 : record.id == id) return record;
    for (const Record& record : records)
        if (id.isNull() && record.name.contains(nameOrID, Qt::CaseInsensitive)) return record;
    return {};
}

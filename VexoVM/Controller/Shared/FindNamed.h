#pragma once
#include "Platform/Foundation/Folded.h"
#include <QList>
#include <QUuid>
#include <optional>

// The record that a link means. A whole name counts for more than a part of one: "Point 1" is not "Point 10".
template<class Record> std::optional<Record> findNamed(const QList<Record>& records, const QString& nameOrID) {
    const auto first = [&](const auto& isMeant) -> std::optional<Record> {
        const auto found = std::ranges::find_if(records, isMeant);
        return found == records.end() ? std::nullopt : std::optional(*found);
    };
    if (const QUuid id = QUuid::fromString(nameOrID); !id.isNull())
        return first([&](const Record& record) { return record.id == id; });
    if (const auto exact = first([&](const Record& record) { return record.name == nameOrID; })) return exact;
    const QString name = Platform::folded(nameOrID);
    if (const auto whole = first([&](const Record& record) { return Platform::folded(record.name) == name; }))
        return whole;
    return first([&](const Record& record) { return Platform::folded(record.name).contains(name); });
}

// With a number where the name is taken: links would else lead to the new record from now on.
template<class Record>
QString freeNameAmong(const QList<Record>& records, const QString& wanted, const QUuid& own = {}) {
    const auto isTaken = [&](const QString& name) {
        return std::ranges::any_of(records, [&, name = Platform::folded(name)](const Record& record) {
            return record.id != own && Platform::folded(record.name) == name;
        });
    };
    QString free = wanted;
    for (int number = 2; isTaken(free); ++number) free = wanted + u' ' + QString::number(number);
    return free;
}

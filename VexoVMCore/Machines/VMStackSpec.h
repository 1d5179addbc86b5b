#pragma once
#include <QDateTime>
#include <QList>
#include <QString>
#include <QUuid>

// Machines that are started, stopped and saved together, in order.
struct VMStackSpec {
    QUuid id;
    QString name, notes;
    QList<QUuid> machineIDs; // may name machines that are gone
    qint64 staggerSeconds = 0;
    QDateTime createdAt;
    bool operator==(const VMStackSpec&) const = default;

    // The pause that a new stack may have; a stored one keeps its own.
    static qint64 allowedStagger(qint64 seconds) { return qBound(0, seconds, 30); }

    static void fields(auto& f) {
        f.required("id", &VMStackSpec::id);
        f.required("name", &VMStackSpec::name);
        f.required("notes", &VMStackSpec::notes);
        f.required("machineIDs", &VMStackSpec::machineIDs);
        f.required("staggerSeconds", &VMStackSpec::staggerSeconds);
        f.required("createdAt", &VMStackSpec::createdAt);
        // Timers count milliseconds in an int.
        f.then([](VMStackSpec& stack) { stack.staggerSeconds = qBound(0, stack.staggerSeconds, 24 * 3600); });
    }
};

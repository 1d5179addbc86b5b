#pragma once
#include <QDateTime>
#include <QString>
#include <QUuid>

// What came of a command run in a guest.
struct VMGuestExecResult {
    QUuid id;
    QString command;
    qint32 exitCode = 0;
    QString standardOutput, standardError;
    double durationSeconds = 0;
    QDateTime executedAt;
    bool wasStopped = false; // by a person: the exit code is the SSH client's own
    bool operator==(const VMGuestExecResult&) const = default;

    bool succeeded() const { return exitCode == 0; }
};

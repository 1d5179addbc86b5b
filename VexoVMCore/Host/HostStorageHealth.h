#pragma once
#include <QtGlobal>

// Whether the disk that holds the machines is about to fill up.
struct HostStorageHealth {
    enum class Level { low, critical, healthy };
    static constexpr qint64 lowWarningThresholdBytes = qint64(16) << 30;
    static constexpr qint64 criticalThresholdBytes = qint64(8) << 30;

    Level level = Level::healthy;
    qint64 freeBytes = 0; // not told of a healthy disk
    bool operator==(const HostStorageHealth&) const = default;

    // No free bytes means that there is no figure.
    static HostStorageHealth evaluate(qint64 freeBytes);
    // An installer is about to fill the machine's disk.
    static bool shouldWarnBeforeBoot(qint64 freeBytes, bool hasInstallerISO);
};

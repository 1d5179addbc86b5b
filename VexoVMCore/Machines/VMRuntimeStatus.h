#pragma once
#include <QDateTime>
#include <QString>
#include <optional>

enum class VMRunState { stopped, hibernated, starting, running, paused, savingState, stopping, installing, error };

struct VMRunStateFacts {
    QString labelEN, labelTR;
    bool isActive;               // running, or being brought up or down
    bool locksHardwareMutations; // its hardware can't be changed now
};
const VMRunStateFacts& facts(VMRunState);

// What is live about one machine. Engines replace it whole at every change.
struct VMRuntimeStatus {
    VMRunState state = VMRunState::stopped;
    bool isBurnerSession = false;
    bool isHeadless = false;
    std::optional<QString> guestIPAddress;
    std::optional<QString> hotPluggedISOName;
    std::optional<qint64> balloonTargetMB;
    std::optional<QString> liveDisplayResolution; // "1920×1200 HiDPI"
    std::optional<QDateTime> startedAt;
    std::optional<QString> lastErrorMessage;
    std::optional<double> installProgress; // 0 to 1
    std::optional<QString> consoleStatusMessage;
    bool isLive() const { return state == VMRunState::running || state == VMRunState::paused; }
    bool operator==(const VMRuntimeStatus&) const = default;
};

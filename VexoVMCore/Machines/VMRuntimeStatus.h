#pragma once
#include <QDateTime>
#include <QString>
#include <optional>

enum class VMRunState { stopped, hibernated, starting, running, paused, savingState, stopping, installing, error };

// Whether a machine "runs" depends on who asks. These are the questions; nobody lists states of their own for them.
struct VMRunStateFacts {
    QString labelEN, labelTR;
    bool isActive;               // its files are taken: it runs, or is being brought up or down
    bool isUp;                   // it has a guest to show, to talk to and to shut down
    bool staysUp;                // it is up or coming up, and not about to end: it counts as running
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
    bool isLive() const { return facts(state).isUp && facts(state).staysUp; } // it can be paused, saved and changed
    bool operator==(const VMRuntimeStatus&) const = default;
};

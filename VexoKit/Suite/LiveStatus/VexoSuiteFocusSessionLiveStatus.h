/*
 * Describes the focus timer's session as a record for other programs. Apart from its time and
 * sender, each key may be absent when it is read, and the record is brought into range at the end
 * of decoding. A reader therefore gets usable counts even from a sparse file, and progress() can
 * be drawn from it directly.
 */
#pragma once
#include "Platform/Foundation/Json.h"
#include <QCoreApplication>

// The session of the suite's focus timer.
struct VexoSuiteFocusSessionLiveStatus {
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    bool isRunning = false, isBreak = false;
    QString sessionModeRaw = QStringLiteral("pomodoro25");
    // 1500 seconds are 25 minutes, in step with the default mode above. A new record has
    // everything remaining, so its progress is 0.
    qint64 remainingSeconds = 1500, totalSeconds = 1500;
    QString currentIntention = {};
    // Empty when the session is not tied to a task or project.
    std::optional<QString> activeTaskID = {}, activeTaskTitle = {}, activeProjectName = {};
    bool isShieldActive = false;
    qint64 lockedAppsCount = 0, blockedDomainsCount = 0;
    bool isStrictMode = false, isAmbientPlaying = false;
    qint64 focusScorePercent = 0, completedSessionsToday = 0, currentStreakDays = 0;
    double todayProductiveSeconds = 0;
    bool isDockedInsideTaskPlanner = false;
    bool operator==(const VexoSuiteFocusSessionLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteFocusSessionLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        // From here on the keys are not required; a member whose key is absent keeps the default
        // given above.
        f.field("isRunning", &R::isRunning);
        f.field("isBreak", &R::isBreak);
        f.field("sessionModeRaw", &R::sessionModeRaw);
        f.field("remainingSeconds", &R::remainingSeconds);
        f.field("totalSeconds", &R::totalSeconds);
        f.field("currentIntention", &R::currentIntention);
        f.field("activeTaskID", &R::activeTaskID);
        f.field("activeTaskTitle", &R::activeTaskTitle);
        f.field("activeProjectName", &R::activeProjectName);
        f.field("isShieldActive", &R::isShieldActive);
        f.field("lockedAppsCount", &R::lockedAppsCount);
        f.field("blockedDomainsCount", &R::blockedDomainsCount);
        f.field("isStrictMode", &R::isStrictMode);
        f.field("isAmbientPlaying", &R::isAmbientPlaying);
        f.field("focusScorePercent", &R::focusScorePercent);
        f.field("completedSessionsToday", &R::completedSessionsToday);
        f.field("currentStreakDays", &R::currentStreakDays);
        f.field("todayProductiveSeconds", &R::todayProductiveSeconds);
        f.field("isDockedInsideTaskPlanner", &R::isDockedInsideTaskPlanner);
        // Has to come after the fields, since it works on the values just read: a total of 0
        // seconds becomes 1, and a score of 140 becomes 100.
        f.then([](R& read) { read = read.normalized(); });
    }

    VexoSuiteFocusSessionLiveStatus normalized() const;
    double progress() const; // of the current period
};

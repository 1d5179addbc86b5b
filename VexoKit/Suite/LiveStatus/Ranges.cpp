// The ranges that a record is brought into before it is published.
#include "VexoKit/Suite/LiveStatus/VexoSuiteAudioMixerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteFocusSessionLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMemoryLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMusicPlayerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteTaskPlannerLiveStatus.h"

// No number becomes the lower end, or the upper.
static double lowFirst(double value, double most) { return value > 0 ? std::min(value, most) : 0; }
// With most at 2, a value of 2.5 gives 2 and -1 gives 0. The comparison is false for NaN, which is
// how NaN reaches the upper end.
static double highFirst(double value, double most) { return value < most ? std::max(value, 0.0) : most; }
// The second parameter takes no part in deduction, so a plain 1 or 0 converts to the type of the
// field, be it qint64, float or double.
template<class T> static void atLeast(T& value, std::type_identity_t<T> least) {
    // Written as a negation so that NaN, which fails every comparison, is replaced too.
    if (!(value >= least)) value = least;
}

// The step index is left as it is, even when it lies beyond totalSteps.
VexoSuiteMemoryOffloadProgress VexoSuiteMemoryOffloadProgress::normalized() const {
    auto progress = *this;
    atLeast(progress.totalSteps, 1);
    progress.fractionCompleted = lowFirst(fractionCompleted, 1);
    return progress;
}

VexoSuiteAudioMixerAppItem VexoSuiteAudioMixerAppItem::normalized() const {
    auto item = *this;
    // A channel may be raised to twice its normal volume, while the master volume ends at 1.
    item.volume = highFirst(volume, 2);
    atLeast(item.rmsLevel, 0);
    return item;
}

VexoSuiteAudioMixerLiveStatus VexoSuiteAudioMixerLiveStatus::normalized() const {
    auto status = *this;
    status.masterVolume = highFirst(masterVolume, 1);
    for (auto& channel : status.channels) channel = channel.normalized();
    return status;
}

qint64 VexoSuiteAudioMixerLiveStatus::activePlayingCount() const {
    return std::ranges::count_if(channels, [](const auto& item) { return item.isPlayingAudio && !item.isMuted; });
}

qint64 VexoSuiteAudioMixerLiveStatus::mutedCount() const {
    return std::ranges::count_if(channels, &VexoSuiteAudioMixerAppItem::isMuted);
}

// The elapsed time is not held to the duration: 250 of 200 seconds stays so, and progress() gives
// 1 for it.
VexoSuiteMusicPlayerLiveStatus VexoSuiteMusicPlayerLiveStatus::normalized() const {
    auto status = *this;
    atLeast(status.elapsedSeconds, 0);
    atLeast(status.durationSeconds, 0);
    status.volume = lowFirst(volume, 1);
    return status;
}

// An unknown duration, zero or NaN, gives 0 and avoids the division.
double VexoSuiteMusicPlayerLiveStatus::progress() const {
    return durationSeconds > 0 ? lowFirst(elapsedSeconds / durationSeconds, 1) : 0;
}

VexoSuiteFocusSessionLiveStatus VexoSuiteFocusSessionLiveStatus::normalized() const {
    auto status = *this;
    // The pointers lead into the copy, so the record itself stays unchanged.
    for (qint64* count : {&status.remainingSeconds, &status.lockedAppsCount, &status.blockedDomainsCount,
                          &status.completedSessionsToday, &status.currentStreakDays})
        atLeast(*count, 0);
    atLeast(status.totalSeconds, 1);
    atLeast(status.todayProductiveSeconds, 0);
    status.focusScorePercent = std::clamp<qint64>(focusScorePercent, 0, 100);
    return status;
}

// With 1200 of 1500 seconds remaining this is 0.2. More remaining than the total gives 0, and a
// total of zero in a record that was not normalized is divided as 1.
double VexoSuiteFocusSessionLiveStatus::progress() const {
    return lowFirst(1 - double(remainingSeconds) / double(std::max<qint64>(totalSeconds, 1)), 1);
}

// A negative width or height becomes 0 and the origin stays: x 100 with width -20 becomes x 100
// with width 0.
VexoScreenRect VexoScreenRect::of(const QRectF& frame) {
    VexoScreenRect rect{frame.x(), frame.y(), frame.width(), frame.height()};
    atLeast(rect.width, 0);
    atLeast(rect.height, 0);
    return rect;
}

VexoSuiteTaskPlannerLiveStatus VexoSuiteTaskPlannerLiveStatus::normalized() const {
    auto status = *this;
    for (qint64* count : {&status.openTodayCount, &status.completedTodayCount, &status.overdueCount,
                          &status.inProgressCount, &status.plannedMinutesToday})
        atLeast(*count, 0);
    // These lower ends are not zero: a capacity of 0 minutes becomes 30, and a next task of 0
    // minutes becomes 5.
    atLeast(status.dailyCapacityMinutes, 30);
    atLeast(status.nextBestTaskMinutes, 5);
    return status;
}

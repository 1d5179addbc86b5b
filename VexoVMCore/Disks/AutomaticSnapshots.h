#pragma once
#include "VexoVMCore/Machines/VMSnapshot.h"

// The snapshots of which only the newest few are kept. Records from before there was an origin are known by their
// words.
namespace AutomaticSnapshots {

// What nobody asked for right now leaves this much of the drive to the guests that run.
inline constexpr qint64 reserve = qint64(8) << 30;

inline bool isSmartGuard(const VMSnapshot& snapshot) {
    if (snapshot.origin) return snapshot.origin == VMSnapshotOrigin::smartGuard;
    return snapshot.name.startsWith(QLatin1StringView("SmartGuard "));
}

inline bool isPreBoot(const VMSnapshot& snapshot) {
    constexpr QLatin1StringView mark("Auto ");
    if (snapshot.origin) return snapshot.origin == VMSnapshotOrigin::preBoot;
    return snapshot.name.startsWith(mark) || snapshot.notes.startsWith(mark);
}

} // namespace AutomaticSnapshots

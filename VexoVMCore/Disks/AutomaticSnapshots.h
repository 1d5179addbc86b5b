#pragma once
#include "VexoVMCore/Machines/VMSnapshot.h"

// The snapshots of which only the newest few are kept. They are known by their words alone, whoever typed them.
namespace AutomaticSnapshots {

inline constexpr QLatin1StringView smartGuardPrefix("SmartGuard ");

inline bool isSmartGuard(const VMSnapshot& snapshot) { return snapshot.name.startsWith(smartGuardPrefix); }

inline bool isPreBoot(const VMSnapshot& snapshot) {
    constexpr QLatin1StringView mark("Auto ");
    return snapshot.name.startsWith(mark) || snapshot.notes.startsWith(mark);
}

} // namespace AutomaticSnapshots

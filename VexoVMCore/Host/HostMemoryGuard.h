#pragma once
#include "Platform/Foundation/HostMemory.h"
#include <chrono>

// A guest takes memory by reading files alone: its cache grows until the host has none left, and then the kernel ends
// it. This says what keeps that from happening.
class HostMemoryGuard {
public:
    enum class Step {
        none,
        reclaim,     // guests give back what they can do without
        reclaimMore, // before one of them has to be paused
        pause        // the largest guest, which takes no more then
    };
    Step next(const Platform::HostMemory& memory);
    bool isShort(const Platform::HostMemory& memory) const; // a guest that runs on would be paused at once
    // The less is left, the sooner it could be gone.
    static std::chrono::milliseconds untilNextLook(const Platform::HostMemory& memory);

private:
    quint64 m_leftAtPause = 0;
};

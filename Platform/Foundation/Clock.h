#pragma once
#include <atomic>
#include <chrono>

namespace Platform {

// For what goes by how long ago something was. Tests move it on in place of waiting.
struct Clock : std::chrono::steady_clock {
    static time_point now() { return steady_clock::now() + s_moved.load(); }
    static void advance(duration time) { s_moved = s_moved.load() + time; }

private:
    static inline std::atomic<duration> s_moved{};
};

} // namespace Platform

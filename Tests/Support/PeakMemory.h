#pragma once
#include <atomic>
#include <sanitizer/allocator_interface.h>
#include <thread>

// The most that the program has allocated at a time, beyond what it had when this was made.
class PeakMemory {
public:
    size_t bytes() const { return m_most - m_before; }

private:
    const size_t m_before = __sanitizer_get_current_allocated_bytes();
    std::atomic<size_t> m_most = m_before;
    std::jthread m_thread{[this](std::stop_token stop) {
        while (!stop.stop_requested()) {
            m_most = std::max<size_t>(m_most, __sanitizer_get_current_allocated_bytes());
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }};
};

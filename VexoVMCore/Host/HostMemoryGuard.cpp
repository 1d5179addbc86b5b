#include "VexoVMCore/Host/HostMemoryGuard.h"

static constexpr quint64 reserve = 150 << 20;

bool HostMemoryGuard::isShort(const Platform::HostMemory& memory) const {
    return memory.total > 0 &&
           memory.left() < (m_leftAtPause == 0 ? reserve : qMax(m_leftAtPause * 3 / 4, reserve / 2));
}

HostMemoryGuard::Step HostMemoryGuard::next(const Platform::HostMemory& memory) {
    if (memory.total == 0) return Step::none; // not known
    if (memory.left() >= 2 * reserve) m_leftAtPause = 0;
    // Pausing a guest gives nothing back. Only when it goes on shrinking was it another one, or it was resumed too
    // soon: who insists on that would have it killed in the end.
    if (isShort(memory)) {
        m_leftAtPause = memory.left();
        return Step::pause;
    }
    if (memory.used() < memory.total / 100 * 88) return Step::none;
    return memory.left() < 2 * reserve ? Step::reclaimMore : Step::reclaim;
}

std::chrono::milliseconds HostMemoryGuard::untilNextLook(const Platform::HostMemory& memory) {
    constexpr quint64 perMillisecond = 2 << 20; // as fast as a guest reads from a quick drive
    const quint64 spare = memory.left() - qMin(memory.left(), reserve);
    return std::chrono::milliseconds(qBound<quint64>(50, spare / perMillisecond, 3000));
}

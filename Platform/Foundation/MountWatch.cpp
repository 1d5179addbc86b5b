/*
 * Calls back from the event loop when the kernel marks the open mount table as changed.
 */
#include "Platform/Foundation/MountWatch.h"
#include <fcntl.h>

namespace Platform {

MountWatch::MountWatch(std::function<void()> changed) : m_mounts(::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC)) {
    QObject::connect(&m_notifier, &QSocketNotifier::activated, &m_notifier, std::move(changed));
}

} // namespace Platform

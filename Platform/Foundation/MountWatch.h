#pragma once
#include "Platform/Foundation/Descriptor.h"
#include <QSocketNotifier>
#include <functional>

namespace Platform {

// Tells when a drive has come or gone, without asking one.
class MountWatch {
public:
    explicit MountWatch(std::function<void()> changed);

private:
    const Descriptor m_mounts;
    QSocketNotifier m_notifier{m_mounts.get(), QSocketNotifier::Exception};
};

} // namespace Platform

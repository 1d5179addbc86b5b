#include "Platform/Network/ConnectionQuota.h"

namespace Platform {

std::shared_ptr<void> ConnectionQuota::admit(const QString& name) {
    const std::lock_guard guard(m_lock);
    const int free = m_limits.inAll - m_inAll, mine = m_byName.value(name);
    if (mine >= std::min(free, m_limits.ofOne)) return {};
    ++m_inAll;
    ++m_byName[name];
    return {this, [self = shared_from_this(), name](void*) {
                const std::lock_guard guard(self->m_lock);
                --self->m_inAll;
                if (--self->m_byName[name] == 0) self->m_byName.remove(name);
            }};
}

} // namespace Platform

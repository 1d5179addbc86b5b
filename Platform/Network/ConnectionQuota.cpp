#include "Platform/Network/ConnectionQuota.h"

namespace Platform {

std::shared_ptr<void> ConnectionQuota::admit(const QHostAddress& address) {
    const std::lock_guard guard(m_lock);
    const int free = m_limits.inAll - m_inAll, mine = m_byAddress.value(address);
    if (mine >= std::min(free, m_limits.ofOneAddress)) return {};
    ++m_inAll;
    ++m_byAddress[address];
    return {this, [self = shared_from_this(), address](void*) {
                const std::lock_guard guard(self->m_lock);
                --self->m_inAll;
                if (--self->m_byAddress[address] == 0) self->m_byAddress.remove(address);
            }};
}

} // namespace Platform

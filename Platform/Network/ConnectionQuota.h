#pragma once
#include <QHash>
#include <QHostAddress>
#include <memory>
#include <mutex>

namespace Platform {

// Keeps strangers from using up the descriptors that disks and consoles need too, and a few of them from taking all
// that a server has: each may hold as many as it leaves free. For any thread.
class ConnectionQuota : public std::enable_shared_from_this<ConnectionQuota> {
public:
    struct Limits {
        int inAll = 1024;
        int ofOneAddress = 256;
    };
    explicit ConnectionQuota(Limits limits) : m_limits(limits) {}

    // The client counts for as long as this is held. Null where there is no room for it.
    std::shared_ptr<void> admit(const QHostAddress& address);

private:
    const Limits m_limits;
    std::mutex m_lock;
    int m_inAll = 0;
    QHash<QHostAddress, int> m_byAddress;
};

} // namespace Platform

#pragma once
#include <QHash>
#include <QString>
#include <memory>
#include <mutex>

namespace Platform {

// Keeps strangers from using up the descriptors that disks and consoles need too, and a few of them from taking all
// that a server has: each may hold as many as it leaves free. For any thread.
class ConnectionQuota : public std::enable_shared_from_this<ConnectionQuota> {
public:
    struct Limits {
        int inAll = 1024;
        int ofOne = 256;
    };
    explicit ConnectionQuota(Limits limits) : m_limits(limits) {}

    // Whoever has that name counts for as long as this is held. Null where there is no room.
    std::shared_ptr<void> admit(const QString& name);

private:
    const Limits m_limits;
    std::mutex m_lock;
    int m_inAll = 0;
    QHash<QString, int> m_byName;
};

} // namespace Platform

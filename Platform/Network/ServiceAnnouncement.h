#pragma once
#include "Platform/Foundation/Tasks.h"

namespace Platform {

// Tells the local network of a service of this host, through the Avahi daemon, for as long as it exists. It outlasts a
// daemon that starts late or restarts, and takes another name where its own is in use.
class ServiceAnnouncement : public TaskOwner {
public:
    struct Service {
        QString name, type; // "Studio", "_http._tcp"
        quint16 port = 0;
    };
    enum class State { pending, announced, unavailable };

    // `onChange` is called on the main thread, never from within the constructor.
    ServiceAnnouncement(Service service, std::function<void()> onChange);
    State state() const { return m_state; }

private:
    class Entry;
    QCoro::Task<> keepUp();

    State m_state = State::pending;
    const std::function<void()> m_onChange;
    std::shared_ptr<Entry> m_entry;
};

} // namespace Platform

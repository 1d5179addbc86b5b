#include "Platform/Desktop/HostSleep.h"
#include <QDBusConnection>

namespace Platform {

namespace {
class Listener : public QObject {
    Q_OBJECT
public:
    std::function<void()> handler;

public Q_SLOTS:
    void prepareForSleep(bool begins) {
        if (begins && handler) handler();
    }
};
} // namespace

Subscription HostSleep::observe(std::function<void()> handler) {
    // It lives on the main thread, where the handler is to run, and is wired to the bus on another: that may wait.
    const std::shared_ptr<Listener> listener(new Listener, [](Listener* old) { old->deleteLater(); });
    listener->handler = std::move(handler);
    inBackground([listener] {
        QDBusConnection::systemBus().connect(
            QStringLiteral("org.freedesktop.login1"), QStringLiteral("/org/freedesktop/login1"),
            QStringLiteral("org.freedesktop.login1.Manager"), QStringLiteral("PrepareForSleep"), listener.get(),
            SLOT(prepareForSleep(bool)));
    });
    return Subscription([listener] { listener->handler = nullptr; });
}

} // namespace Platform

#include "HostSleep.moc"

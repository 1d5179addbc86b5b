#include "Platform/Desktop/HostPower.h"
#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusUnixFileDescriptor>

namespace Platform {

static const QString service = QStringLiteral("org.freedesktop.login1"),
                     path = QStringLiteral("/org/freedesktop/login1"),
                     interface = QStringLiteral("org.freedesktop.login1.Manager");

namespace {
class PowerListener : public QObject, public std::enable_shared_from_this<PowerListener> {
    Q_OBJECT
public:
    QString what, reason;
    std::function<QCoro::Task<>()> handler;

    static QCoro::Task<> holdBack(std::shared_ptr<PowerListener> self) {
        const Delay delay = co_await inBackground(&PowerListener::takeDelay, self);
        if (self->handler && !self->m_isAnswered) self->m_delay = delay; // else it came too late
    }
    void end() {
        handler = nullptr;
        m_delay.reset();
    }

public Q_SLOTS:
    void prepare(bool begins) {
        m_isAnswered = begins;
        if (handler) spawn(begins ? answer(shared_from_this()) : holdBack(shared_from_this()));
    }

private:
    // While it is open, the host waits: for some seconds, as its administrator has set it.
    using Delay = std::shared_ptr<QDBusUnixFileDescriptor>;
    Delay takeDelay() const {
        auto request = QDBusMessage::createMethodCall(service, path, interface, QStringLiteral("Inhibit"));
        request << what << QCoreApplication::applicationName() << reason << QStringLiteral("delay");
        const QVariant delay = QDBusConnection::systemBus().call(request).arguments().value(0);
        return std::make_shared<QDBusUnixFileDescriptor>(delay.value<QDBusUnixFileDescriptor>());
    }
    static QCoro::Task<> answer(std::shared_ptr<PowerListener> self) {
        const std::weak_ptr delay = self->m_delay; // until this is over, or the host is awake again
        const auto handler = self->handler;
        co_await handler();
        if (self->m_delay == delay.lock()) self->m_delay.reset();
    }

    Delay m_delay;
    bool m_isAnswered = false; // from the moment that the host begins until it has thought better of it, or is awake
};
} // namespace

Subscription HostPower::observe(Event event, const QString& reason, std::function<QCoro::Task<>()> handler) {
    const bool isSleep = event == Event::sleep;
    // It lives on the main thread, where the handler is to run, and is wired to the bus on another: that may wait.
    const std::shared_ptr<PowerListener> listener(new PowerListener, [](PowerListener* old) { old->deleteLater(); });
    listener->what = isSleep ? QStringLiteral("sleep") : QStringLiteral("shutdown");
    listener->reason = reason;
    listener->handler = std::move(handler);
    inBackground(
        [listener, signal = isSleep ? QStringLiteral("PrepareForSleep") : QStringLiteral("PrepareForShutdown")] {
            QDBusConnection::systemBus().connect(service, path, interface, signal, listener.get(), SLOT(prepare(bool)));
        });
    spawn(PowerListener::holdBack(listener));
    return Subscription([listener] { listener->end(); });
}

} // namespace Platform

#include "HostPower.moc"

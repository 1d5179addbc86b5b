#include "Platform/Desktop/TextSize.h"
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>

namespace Platform {

namespace {
class TextSizeListener : public QObject {
    Q_OBJECT
public:
    std::function<void(double factor)> handler;

    void listen() {
        qRegisterMetaType<QDBusVariant>(); // else the signal finds no slot, unless there was a message before
        auto bus = QDBusConnection::sessionBus();
        bus.connect(portal, path, settings, QStringLiteral("SettingChanged"), {group, key}, {}, this,
                    SLOT(change(QString, QString, QDBusVariant)));
        auto request = QDBusMessage::createMethodCall(portal, path, settings, QStringLiteral("Read"));
        const QVariant answer = bus.call(request << group << key).arguments().value(0);
        QMetaObject::invokeMethod(this, [this, answer] { tell(answer); });
    }

public Q_SLOTS:
    void change(const QString&, const QString&, const QDBusVariant& value) { tell(value.variant()); }

private:
    inline static const QString portal = QStringLiteral("org.freedesktop.portal.Desktop"),
                                path = QStringLiteral("/org/freedesktop/portal/desktop"),
                                settings = QStringLiteral("org.freedesktop.portal.Settings"),
                                group = QStringLiteral("org.gnome.desktop.interface"),
                                key = QStringLiteral("text-scaling-factor");

    void tell(QVariant value) {
        while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant(); // it comes in two
        if (const double factor = value.toDouble(); handler && factor > 0) handler(factor);
    }
};
} // namespace

Subscription observeTextSize(std::function<void(double factor)> handler) {
    // It lives on the main thread, where the handler is to run, and is wired to the bus on another: that may wait.
    const std::shared_ptr<TextSizeListener> listener(new TextSizeListener,
                                                     [](TextSizeListener* old) { old->deleteLater(); });
    listener->handler = std::move(handler);
    inBackground([listener] { listener->listen(); });
    return Subscription([listener] { listener->handler = nullptr; });
}

} // namespace Platform

#include "TextSize.moc"

#include "Platform/Desktop/DarkTitleBars.h"
#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCall>
#include <QDBusVariant>
#include <QEvent>
#include <QSet>

namespace Platform {

namespace {
// A title bar offers no choice. It asks the desktop for its style, and listens to whoever says that this has changed:
// the program says so, to itself alone.
class DarkTitleBars : public QObject {
    Q_OBJECT
public:
    explicit DarkTitleBars(QObject* owner) : QObject(owner) {
        qRegisterMetaType<QDBusVariant>(); // else the signal finds no slot
        bus.connect({}, path, settings, changed, {group, key}, {}, this, SLOT(change(QString, QString, QDBusVariant)));
        qApp->installEventFilter(this);
    }

public Q_SLOTS:
    void change(const QString&, const QString&, const QDBusVariant& value) {
        if (value.variant().toUInt() != dark) darken();
    }

private:
    static constexpr uint dark = 1;
    const QString path = QStringLiteral("/org/freedesktop/portal/desktop"),
                  settings = QStringLiteral("org.freedesktop.portal.Settings"),
                  changed = QStringLiteral("SettingChanged"), group = QStringLiteral("org.freedesktop.appearance"),
                  key = QStringLiteral("color-scheme");
    QDBusConnection bus = QDBusConnection::sessionBus();
    QSet<QObject*> m_shown; // windows whose title bar is new

    void darken() {
        auto message = QDBusMessage::createTargetedSignal(bus.baseService(), path, settings, changed);
        bus.send(message << group << key << QVariant::fromValue(QDBusVariant(dark)));
    }

    // Once a window is to be painted, its title bar has asked. The answer to the same question comes after its own.
    bool eventFilter(QObject* target, QEvent* event) override {
        if (event->type() == QEvent::Show && target->isWindowType()) m_shown.insert(target);
        if (event->type() != QEvent::Expose || !m_shown.remove(target)) return false;
        auto question = QDBusMessage::createMethodCall(QStringLiteral("org.freedesktop.portal.Desktop"), path, settings,
                                                       QStringLiteral("Read"));
        auto* answer = new QDBusPendingCallWatcher(bus.asyncCall(question << group << key), this);
        connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
            answer->deleteLater();
            darken();
        });
        return false;
    }
};
} // namespace

void keepTitleBarsDark() { new DarkTitleBars(qApp); }

} // namespace Platform

#include "DarkTitleBars.moc"

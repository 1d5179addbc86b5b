/*
 * Lets the program finish its work before the desktop session ends. Under GNOME it registers as a
 * client of the session manager, agrees at once when asked whether the session may end, and when
 * the end comes runs the handler before it agrees again. For KDE there is only a question, whether
 * the session is shutting down.
 */
#include "Platform/Desktop/DesktopSession.h"
#include <QCoreApplication>
#include <QCoroDBusPendingCall>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>

namespace Platform {

static const QString manager = QStringLiteral("org.gnome.SessionManager"),
                     client = QStringLiteral("org.gnome.SessionManager.ClientPrivate");

// Empty where there is no such manager.
static QString registerClient(const QString& application) {
    auto request = QDBusMessage::createMethodCall(manager, QStringLiteral("/org/gnome/SessionManager"), manager,
                                                  QStringLiteral("RegisterClient"));
    // Asking must not start a session manager where none is running.
    request.setAutoStartService(false);
    request << application << qEnvironmentVariable("DESKTOP_AUTOSTART_ID");
    // This call blocks, which is why join() runs in the background. An error reply carries no
    // object path, so the result is empty then too.
    return QDBusConnection::sessionBus().call(request).arguments().value(0).value<QDBusObjectPath>().path();
}

namespace {
class SessionClient : public QObject, public std::enable_shared_from_this<SessionClient> {
    Q_OBJECT
public:
    std::function<QCoro::Task<>()> handler;

    void join(const QString& application) {
        m_path = registerClient(application);
        if (m_path.isEmpty()) return;
        auto bus = QDBusConnection::sessionBus();
        // The signals come from the client's own path, which is known only once the registration
        // is answered.
        bus.connect(manager, m_path, client, QStringLiteral("QueryEndSession"), this, SLOT(agree(uint)));
        bus.connect(manager, m_path, client, QStringLiteral("EndSession"), this, SLOT(end(uint)));
    }

public Q_SLOTS:
    // Serves as the slot for the query and as the last step of endAndAgree(). The number is not
    // read, so 0 will do there.
    void agree(uint) {
        auto answer = QDBusMessage::createMethodCall(manager, m_path, client, QStringLiteral("EndSessionResponse"));
        QDBusConnection::sessionBus().send(answer << true << QString());
    }
    // The shared pointer keeps the client alive until the coroutine is done, even if the
    // subscription ends meanwhile.
    void end(uint) { spawn(endAndAgree(shared_from_this())); }

private:
    static QCoro::Task<> endAndAgree(std::shared_ptr<SessionClient> self) {
        // The copy keeps the handler's captures alive while it is awaited, though the subscription
        // may clear the member. Without a handler the answer goes out immediately.
        if (const auto handler = self->handler) co_await handler();
        self->agree(0);
    }
    QString m_path;
};
} // namespace

// The background thread may be the last to let go of the client, so the deleter leaves the
// deletion to the event loop of the thread it lives on.
Subscription DesktopSession::observeEnd(std::function<QCoro::Task<>()> handler) {
    // It lives on the main thread, where the handler is to run, and is wired to the bus on another: that may wait.
    const std::shared_ptr<SessionClient> session(new SessionClient, [](SessionClient* old) { old->deleteLater(); });
    session->handler = std::move(handler);
    inBackground([session, application = QCoreApplication::applicationName()] { session->join(application); });
    return Subscription([session] { session->handler = nullptr; });
}

QCoro::Task<bool> DesktopSession::isEnding() {
    auto request =
        QDBusMessage::createMethodCall(QStringLiteral("org.kde.ksmserver"), QStringLiteral("/KSMServer"),
                                       QStringLiteral("org.kde.KSMServerInterface"), QStringLiteral("isShuttingDown"));
    request.setAutoStartService(false);
    const QDBusMessage answer = co_await QDBusConnection::sessionBus().asyncCall(request);
    // Without KDE's session manager the answer is an error, which counts as not ending.
    if (answer.type() != QDBusMessage::ReplyMessage) co_return false;
    co_return answer.arguments().value(0).toBool();
}

} // namespace Platform

#include "DesktopSession.moc"

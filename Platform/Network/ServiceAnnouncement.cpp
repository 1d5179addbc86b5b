#include "Platform/Network/ServiceAnnouncement.h"
#include "Platform/Foundation/Characters.h"
#include <QCoroTimer>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace Platform {

// The daemon's record of the service. Its calls wait for the bus; the last to let go of it withdraws the service.
class ServiceAnnouncement::Entry {
public:
    explicit Entry(Service service) : m_service(std::move(service)) {
        constexpr int longestLabel = 63;
        m_service.name = fittingName(m_service.name, {}, longestLabel);
    }
    ~Entry() { withdraw(); }

    // Enters the service if the daemon doesn't have it.
    State refresh() {
        enum { registering = 1, established, collision };
        if (!m_group.isEmpty()) {
            const QDBusMessage answer = call(toGroup(u"GetState"_s));
            const int state = isAnswer(answer) ? answer.arguments().value(0).toInt() : -1;
            if (state == established) return State::announced;
            if (state == registering || state == 0) return State::pending;
            if (state == collision) takeAnotherName();
            withdraw();
        }
        return enter();
    }

private:
    State enter() {
        const QDBusMessage group = call(toServer(u"EntryGroupNew"_s));
        if (!isAnswer(group)) return State::unavailable;
        m_group = group.arguments().value(0).value<QDBusObjectPath>().path();

        qDBusRegisterMetaType<QList<QByteArray>>();
        constexpr int anyInterface = -1, anyProtocol = -1;
        const QDBusMessage added =
            call(toGroup(u"AddService"_s)
                 << anyInterface << anyProtocol << 0u << m_service.name << m_service.type << QString() << QString()
                 << QVariant::fromValue(m_service.port) << QVariant::fromValue(QList<QByteArray>()));
        if (isAnswer(added) && isAnswer(call(toGroup(u"Commit"_s)))) return State::pending;
        withdraw();
        if (added.errorName() != u"org.freedesktop.Avahi.CollisionError") return State::unavailable;
        takeAnotherName();
        return State::pending;
    }
    void takeAnotherName() {
        const QDBusMessage other = call(toServer(u"GetAlternativeServiceName"_s) << m_service.name);
        if (isAnswer(other)) m_service.name = other.arguments().value(0).toString();
    }
    void withdraw() {
        if (!m_group.isEmpty()) QDBusConnection::systemBus().send(toGroup(u"Free"_s));
        m_group.clear();
    }

    static QDBusMessage message(const QString& path, const QString& interface, const QString& method) {
        const QString avahi = u"org.freedesktop.Avahi"_s;
        auto message = QDBusMessage::createMethodCall(avahi, path, avahi + u'.' + interface, method);
        message.setAutoStartService(false); // whether the daemon runs is the user's choice
        return message;
    }
    static QDBusMessage toServer(const QString& method) { return message(u"/"_s, u"Server"_s, method); }
    QDBusMessage toGroup(const QString& method) const { return message(m_group, u"EntryGroup"_s, method); }
    static QDBusMessage call(const QDBusMessage& message) {
        return QDBusConnection::systemBus().call(message, QDBus::Block, 2000);
    }
    static bool isAnswer(const QDBusMessage& message) { return message.type() == QDBusMessage::ReplyMessage; }

    Service m_service;
    QString m_group;
};

ServiceAnnouncement::ServiceAnnouncement(Service service, std::function<void()> onChange)
    : m_onChange(std::move(onChange))
    , m_entry(std::make_shared<Entry>(std::move(service))) {
    spawn(keepUp());
}

QCoro::Task<> ServiceAnnouncement::keepUp() {
    for (auto pause = 1ms;; pause = m_state == State::pending ? 200ms : 5000ms) {
        co_await QCoro::sleepFor(pause);
        const State state = co_await inBackground([entry = m_entry] { return entry->refresh(); });
        if (std::exchange(m_state, state) != state) m_onChange();
    }
}

} // namespace Platform

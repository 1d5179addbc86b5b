#include "Platform/Desktop/DesktopSession.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"
#include <QCoroTimer>
#include <QDBusVirtualObject>

namespace {

// What a session manager does, as far as its clients see it.
class SessionManager : public QDBusVirtualObject {
public:
    QStringList calls;
    std::function<void()> onCall = [] {};

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        calls += message.member();
        onCall();
        const bool registers = message.member() == QStringLiteral("RegisterClient");
        return bus.send(registers ? message.createReply(QVariant::fromValue(QDBusObjectPath(path)))
                                  : message.createReply());
    }
    void tell(const QString& signal) const {
        QDBusConnection::sessionBus().send(
            QDBusMessage::createSignal(path, QStringLiteral("org.gnome.SessionManager.ClientPrivate"), signal) << 0u);
    }
    const QString path = QStringLiteral("/org/gnome/SessionManager/Client1");
};

TEST(DesktopSession, WaitsForItsEndToBeHandled) {
    const PrivateBus daemon;
    auto bus = QDBusConnection::sessionBus();
    SessionManager manager;
    ASSERT_TRUE(
        bus.registerVirtualObject(QStringLiteral("/org/gnome/SessionManager"), &manager, QDBusConnection::SubPath));
    ASSERT_TRUE(bus.registerService(QStringLiteral("org.gnome.SessionManager")));

    bool isHandled = false;
    const auto handle = [](bool* isHandled) -> QCoro::Task<> {
        co_await QCoro::sleepFor(std::chrono::milliseconds(100));
        *isHandled = true;
    };
    const auto subscription = Platform::DesktopSession::observeEnd([&] { return handle(&isHandled); });
    ASSERT_TRUE(eventually([&] { // once it listens, it agrees
        manager.tell(QStringLiteral("QueryEndSession"));
        return manager.calls.contains(QStringLiteral("EndSessionResponse"));
    }));
    EXPECT_EQ(manager.calls.first(), QStringLiteral("RegisterClient"));
    EXPECT_FALSE(isHandled) << "another program may still say no";
    bool isAnswered = false;
    manager.onCall = [&] { isAnswered = isHandled; };
    manager.tell(QStringLiteral("EndSession"));
    EXPECT_TRUE(eventually([&] { return isAnswered; }));
}

} // namespace

/*
 * Plays the login manager on a private bus and checks how HostPower::observe holds back sleep and
 * shutdown until its handler's task has finished. The fake service hands out the writing end of a
 * pipe as the lock and keeps the reading end, which tells whether anybody still holds the other.
 * The test sends the announcements itself, and decides through a promise when the handler has
 * answered.
 */
#include "Platform/Desktop/HostPower.h"
#include "Platform/Foundation/Descriptor.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusUnixFileDescriptor>
#include <QDBusVirtualObject>
#include <fcntl.h>
#include <poll.h>

namespace {

// No events are asked for and the timeout is zero, so poll returns 0 at once while a writing end
// is open. POLLHUP is reported unasked, which makes it 1 after the last one was closed.
bool isHeld(const Platform::Descriptor& lock) {
    pollfd end{lock.get(), 0, 0};
    return ::poll(&end, 1, 0) == 0; // hung up once everybody has closed the other end
}

// Stands in for the service that sends the host to sleep, or shuts it down.
struct LoginManager : QDBusVirtualObject {
    QString what;
    std::optional<Platform::Descriptor> lock; // the reading end of what it has handed out last

    // Must not be called before the first Inhibit, as lock is empty until then.
    bool isHeldBack() const { return isHeld(*lock); }
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        if (message.member() != QStringLiteral("Inhibit")) return false;
        EXPECT_EQ(message.arguments().value(0), what);
        EXPECT_EQ(message.arguments().value(3), QStringLiteral("delay"));
        int ends[2];
        EXPECT_EQ(::pipe2(ends, O_CLOEXEC), 0);
        lock.emplace(ends[0]);
        // QDBusUnixFileDescriptor duplicates the descriptor, and this one is closed on return. If
        // it stayed open here, the pipe would never hang up and the lock would look held forever.
        const Platform::Descriptor theirs(ends[1]);
        return connection.send(message.createReply(QVariant::fromValue(QDBusUnixFileDescriptor(theirs.get()))));
    }
};

using Event = Platform::HostPower::Event;
struct HostPower : testing::TestWithParam<Event> {};
INSTANTIATE_TEST_SUITE_P(Events, HostPower, testing::Values(Event::sleep, Event::shutdown));

TEST_P(HostPower, WaitsUntilItWasAnswered) {
    const bool isSleep = GetParam() == Event::sleep;
    const PrivateBus bus;
    auto system = QDBusConnection::systemBus();
    LoginManager manager;
    manager.what = isSleep ? QStringLiteral("sleep") : QStringLiteral("shutdown");
    ASSERT_TRUE(system.registerService(QStringLiteral("org.freedesktop.login1")))
        << qPrintable(system.lastError().message());
    ASSERT_TRUE(system.registerVirtualObject(QStringLiteral("/org/freedesktop/login1"), &manager));
    const auto announce = [&](bool begins) {
        auto signal = QDBusMessage::createSignal(
            QStringLiteral("/org/freedesktop/login1"), QStringLiteral("org.freedesktop.login1.Manager"),
            isSleep ? QStringLiteral("PrepareForSleep") : QStringLiteral("PrepareForShutdown"));
        signal << begins;
        return system.send(signal);
    };
    const auto settle = [] {
        for (int i = 0; i < 100; ++i) QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
    };
    int events = 0;
    // The tasks of all events wait for this one promise, so finishing it answers them together.
    QPromise<void> answered;
    answered.start();
    const auto answer = [](QFuture<void> answered) -> QCoro::Task<> { co_await answered; };
    auto subscription = Platform::HostPower::observe(GetParam(), QStringLiteral("Saving"), [&] {
        EXPECT_EQ(QThread::currentThread(), qApp->thread());
        ++events;
        return answer(answered.future());
    });
    ASSERT_TRUE(eventually([&] { return manager.lock.has_value(); }));
    // Each lock is fetched in the background, and one that comes after its announcement has come too late.
    const auto announceUntil = [&](const std::function<bool()>& isSo) {
        // An announcement can come before its lock was fetched, so the pair is repeated. Sending
        // false first closes the round before, which makes each true a new beginning.
        return eventually([&] {
            announce(false);
            settle();
            announce(true);
            settle();
            return isSo() && manager.isHeldBack();
        });
    };
    EXPECT_TRUE(announceUntil([&] { return events > 0; }));
    // Moved out, so that the next Inhibit, which replaces the lock, doesn't close this reading
    // end.
    const Platform::Descriptor former = std::exchange(*manager.lock, {});
    EXPECT_TRUE(announceUntil([&] { return !isHeld(former); }))
        << "a handler that is still at it keeps no later one waiting";
    answered.finish();
    EXPECT_TRUE(eventually([&] { return !manager.isHeldBack(); }));

    settle(); // every announcement from above has come
    announce(false);
    EXPECT_TRUE(eventually([&] { return manager.isHeldBack(); })) << "the next one waits as well";
    subscription.end();
    const int before = events;
    // Nothing was announced since the lock was taken, so only the end of the subscription can have
    // released it.
    EXPECT_TRUE(eventually([&] { return !manager.isHeldBack(); }));
    announce(true);
    settle();
    EXPECT_EQ(events, before);
}

} // namespace

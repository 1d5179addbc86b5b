/*
 * Checks that HostSleep::observe calls its handler in the application's main thread when sleep is
 * announced, and no longer once the subscription has ended. The test owns the login manager's name
 * on a private system bus and sends the signals itself.
 */
#include "Platform/Desktop/HostSleep.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"

namespace {

TEST(HostSleep, IsToldBeforeItBegins) {
    const PrivateBus bus(PrivateBus::Kind::system);
    auto system = QDBusConnection::systemBus();
    ASSERT_TRUE(system.registerService(QStringLiteral("org.freedesktop.login1")))
        << qPrintable(system.lastError().message());
    const auto announce = [&](bool begins) {
        auto signal = QDBusMessage::createSignal(QStringLiteral("/org/freedesktop/login1"),
                                                 QStringLiteral("org.freedesktop.login1.Manager"),
                                                 QStringLiteral("PrepareForSleep"));
        signal << begins;
        return system.send(signal);
    };
    int sleeps = 0;
    auto subscription = Platform::HostSleep::observe([&] {
        EXPECT_EQ(QThread::currentThread(), qApp->thread());
        ++sleeps;
    });
    // Listening starts in the background.
    ASSERT_TRUE(eventually([&] { return announce(true) && sleeps > 0; }));
    // The polling above may have sent more announcements than it needed. They have to arrive
    // before the count is taken.
    for (int i = 0; i < 100; ++i) QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
    const int before = sleeps;
    // Neither may count: this one because sleep is over, the next because the subscription has
    // ended.
    announce(false);
    subscription.end();
    announce(true);
    for (int i = 0; i < 100; ++i) QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
    EXPECT_EQ(sleeps, before);
}

} // namespace

/*
 * Checks that a window closes or stays by what the session manager on a private bus answers, and
 * counts how often the logout handler runs. One window goes through three states in order: no
 * manager at all, a manager that denies a shutdown, and one that confirms it.
 */
#include "Platform/UI/Desktop/LogoutByClosing.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <qpa/qwindowsysteminterface.h>

namespace {

class SessionManager : public QDBusVirtualObject {
public:
    bool isShuttingDown = false;
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        return bus.send(message.createReply(isShuttingDown));
    }
};

TEST(LogoutByClosing, KeepsTheWindowsUntilTheHandlerHasSavedEverything) {
    const PrivateBus daemon;
    int saved = 0;
    const UI::LogoutByClosing logout([&] {
        ++saved;
        return []() -> QCoro::Task<> { co_return; }();
    });
    QWidget window;
    const auto closes = [&] {
        window.show();
        window.close();
        // The wait ends at either outcome, a hidden window or a handler that has run, and the
        // second check tells them apart.
        return eventually([&] { return !window.isVisible() || saved > 0; }) && !window.isVisible();
    };
    EXPECT_TRUE(closes()) << "on another desktop";
    auto bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, QStringLiteral("manager"));
    SessionManager manager;
    ASSERT_TRUE(bus.registerVirtualObject(QStringLiteral("/KSMServer"), &manager));
    ASSERT_TRUE(bus.registerService(QStringLiteral("org.kde.ksmserver")));
    EXPECT_TRUE(closes()) << "only the window";
    manager.isShuttingDown = true;
    EXPECT_FALSE(closes());
    EXPECT_EQ(saved, 1);

    QWidget question(&window, Qt::Dialog);
    question.setWindowModality(Qt::WindowModal);
    question.show();
    for (const QWidget* each : {&window, &question}) // as the compositor does; Qt keeps the first from a locked window
        QWindowSystemInterface::handleCloseEvent(each->windowHandle());
    // The count stood at 1, so the close events, one of them for a locked window, must bring a
    // further run.
    EXPECT_TRUE(eventually([&] { return saved == 2; })) << "with a question standing";
    EXPECT_TRUE(window.isVisible());
}

} // namespace

/*
 * Plays the desktop's settings portal on a private bus and checks that observeTextSize tells the
 * scaling factor it reads at first, and then each change that is signalled. The portal has to be
 * registered before the observing begins.
 */
#include "Platform/Desktop/TextSize.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"
#include <QDBusVariant>
#include <QDBusVirtualObject>

namespace {

const QString path = QStringLiteral("/org/freedesktop/portal/desktop"),
              interface = QStringLiteral("org.freedesktop.portal.Settings"),
              group = QStringLiteral("org.gnome.desktop.interface"), key = QStringLiteral("text-scaling-factor");

class Portal : public QDBusVirtualObject {
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        const QVariant value = QVariant::fromValue(QDBusVariant(1.25));
        const bool isAsked = message.arguments() == QVariantList{group, key};
        // The reply wraps the number in a variant within a variant, while the signal further down
        // uses a single one. Both forms have to be unwrapped. Any other question stays unhandled.
        return isAsked && bus.send(message.createReply(QVariant::fromValue(QDBusVariant(value))));
    }
};

TEST(TextSize, FollowsTheDesktop) {
    const PrivateBus daemon;
    // A named connection of its own keeps the portal apart from the default session connection.
    auto bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, QStringLiteral("portal"));
    Portal portal;
    ASSERT_TRUE(bus.registerVirtualObject(path, &portal));
    ASSERT_TRUE(bus.registerService(QStringLiteral("org.freedesktop.portal.Desktop")));
    double factor = 1;
    const auto subscription = Platform::observeTextSize([&](double told) { factor = told; });
    EXPECT_TRUE(eventually([&] { return factor == 1.25; }));
    bus.send(QDBusMessage::createSignal(path, interface, QStringLiteral("SettingChanged"))
             << group << key << QVariant::fromValue(QDBusVariant(1.5)));
    EXPECT_TRUE(eventually([&] { return factor == 1.5; }));
}

} // namespace

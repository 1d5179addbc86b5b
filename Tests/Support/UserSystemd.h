#pragma once
#include "Tests/Support/PrivateBus.h"
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <systemd/sd-bus.h>

// Stands in for the user's systemd, which may end all programs of a unit with one that the kernel has ended.
class UserSystemd : QDBusVirtualObject {
public:
    QByteArray unitOfThisProgram; // none at first
    int questions = 0;            // for it
    QMap<QString, uint> made;     // units, and the process in each

    UserSystemd() {
        auto session = QDBusConnection::sessionBus();
        EXPECT_TRUE(session.registerService(QStringLiteral("org.freedesktop.systemd1")));
        EXPECT_TRUE(session.registerVirtualObject(QStringLiteral("/org/freedesktop/systemd1"), this));
    }
    ~UserSystemd() override {
        QDBusConnection::sessionBus().unregisterService(QStringLiteral("org.freedesktop.systemd1"));
    }

private:
    const PrivateBus m_bus;

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
        const auto answer = [&](const QByteArray& unit) {
            char* path = nullptr;
            ::sd_bus_path_encode("/org/freedesktop/systemd1/unit", unit.constData(), &path);
            const QDBusObjectPath object(QString::fromUtf8(path));
            std::free(path);
            return connection.send(message.createReply(QVariant::fromValue(object)));
        };
        if (message.member() == QStringLiteral("GetUnitByPID")) {
            ++questions;
            return !unitOfThisProgram.isEmpty() && answer(unitOfThisProgram);
        }
        if (message.member() != QStringLiteral("StartTransientUnit")) return false;
        const auto properties = message.arguments().value(2).value<QDBusArgument>();
        for (properties.beginArray(); !properties.atEnd(); properties.endStructure()) {
            QString name;
            QDBusVariant value;
            properties.beginStructure();
            properties >> name >> value;
            if (name == QStringLiteral("PIDs"))
                made.insert(message.arguments().value(0).toString(), qdbus_cast<QList<uint>>(value.variant()).value(0));
        }
        properties.endArray(); // which frees it
        return answer("job");
    }
};

#pragma once
#include <QList>
#include <QString>
#include <QUuid>
#include <optional>

// One TCP port of the host that leads to a port of the guest.
struct VMPortForwardRule {
    QUuid id;
    QString label;
    quint16 hostPort = 0, guestPort = 0;
    bool bindAllInterfaces = false;
    bool enabled = true;
    bool operator==(const VMPortForwardRule&) const = default;
    QString webScheme() const; // of the web server there; empty where the port is known for something else

    struct Preset {
        QString label;
        quint16 host, guest;
    };
    static const QList<Preset>& quickPresets();
    static std::optional<quint16> parsePort(const QString& typed); // a decimal number with nothing around it

    static void fields(auto& f) {
        f.required("id", &VMPortForwardRule::id);
        f.required("label", &VMPortForwardRule::label);
        f.required("hostPort", &VMPortForwardRule::hostPort);
        f.required("guestPort", &VMPortForwardRule::guestPort);
        f.required("bindAllInterfaces", &VMPortForwardRule::bindAllInterfaces);
        f.required("enabled", &VMPortForwardRule::enabled);
    }
};

#pragma once
#include <QString>
#include <QUuid>

// A machine as the web gateway knows it.
struct VMGatewayRoute {
    QUuid vmID;
    QString name;
    QString slug;                // its label in the host name
    QString guestIP;             // empty while the machine can't be reached
    quint16 defaultWebPort = 80; // where the host name has no port in front
    bool operator==(const VMGatewayRoute&) const = default;
};

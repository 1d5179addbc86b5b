#pragma once
#include <QString>
#include <QUuid>

// A machine that the web gateway leads to.
struct VMGatewayRoute {
    QUuid vmID;
    QString name;
    QString slug; // its label in the host name
    QString guestIP;
    quint16 defaultWebPort = 80; // where the host name has no port in front
    bool operator==(const VMGatewayRoute&) const = default;
};

#pragma once
#include "VexoVMCore/Gateway/VMGatewayRoute.h"
#include <QList>

// What the web gateway answers by itself, as whole HTTP replies.
namespace GatewayPages {

// Lists the machines that can be reached, whatever the status says of the one that was asked for.
QByteArray index(const QByteArray& status, QList<VMGatewayRoute> routes, quint16 gatewayPort);
QByteArray malformedRequest();
QByteArray foreignHost();
QByteArray unreachable(const VMGatewayRoute& route, quint16 guestPort);

} // namespace GatewayPages

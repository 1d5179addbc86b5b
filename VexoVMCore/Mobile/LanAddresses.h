#pragma once
#include <QStringList>

// The host's IPv4 addresses, the one that a phone most likely reaches first.
QStringList discoverLocalLANAddresses();

struct InterfaceAddress {
    QString interface, address;
};
QStringList rankedLANAddresses(const QList<InterfaceAddress>& found);

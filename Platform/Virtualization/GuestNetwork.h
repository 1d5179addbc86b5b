#pragma once
#include <QCoroTask>
#include <QString>

// The network that running machines share with this host, without privileges: 192.168.64.0/24, the host at .1. Each
// machine has an address of its own there; machines don't see each other.
namespace Platform::GuestNetwork {

// Addresses that running guests have taken, a block each with `name`, `ip_address`, `hw_address` and `lease`.
QString leasesFile();

struct Endpoint {
    QString host;
    quint16 port = 0;
    bool operator==(const Endpoint&) const = default;
};

// Where to connect from this host to reach a guest's port: ask it for every connection, also for those of ssh and
// other programs. Any other address is its own answer. Such a connection is always accepted; one that ends without a
// byte was refused by the guest.
QCoro::Task<Endpoint> reach(QString address, quint16 port);

} // namespace Platform::GuestNetwork

#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QCoroTask>
#include <QHostAddress>
#include <QString>
#include <functional>

// The networks that running machines share with this host, without privileges: 192.168.64.0/24 for ARM64 guests,
// 10.0.2.0/24 for x86-64 ones. Each machine has an address of its own there. Machines don't see each other, and this
// host's services see each come from its own origin. Used on the main thread.
namespace Platform::GuestNetwork {

// Addresses that running guests have taken, on bridges too: a block each with `ip_address`, `hw_address` and `lease`.
// Nothing where there is no room for temporary files; each call tries again.
QString leasesFile();

// This host as the guest behind such a card finds it; nothing on a bridge where the host has no address. Any thread.
std::optional<QString> hostAddress(GuestArchitecture architecture, const NetworkCard& card);

// For what a guest, or a stranger's saved memory, calls its address. One at this host's loopback would get the
// connections that are meant for other machines' forwards. Any thread.
bool canBeAGuests(const QString& address);

// The running machine whose connections to this host come from there.
std::optional<QUuid> machineAt(const QHostAddress& peer);

struct Endpoint {
    QString host;
    quint16 port = 0;
    QString card = {}; // the MAC address that a running guest sees there, or both that it may see: `one|other`
    bool operator==(const Endpoint&) const = default;
};

// Where to connect from this host to reach a guest's port: ask it for every connection, also for those of ssh and
// other programs. The machine alone decides, since a guest can take any address, another's too: `address` is only where
// to find one that others reach directly. A connection to a guest is always accepted; one that ends without a byte was
// refused.
QCoro::Task<Endpoint> reach(QUuid machine, QString address, quint16 port);

QString cardOf(const QUuid& machine); // as in Endpoint; empty if it doesn't run

// A running machine's place in the network.
class Member {
public:
    // The port of this host that leads to the guest's; none for a machine that others reach directly.
    using Forward = std::function<QCoro::Task<quint16>(quint16 port)>;

    // A machine keeps its address from run to run unless another one has taken it.
    Member(GuestArchitecture architecture, const NetworkCard& card, const QString& earlierAddress, Forward forward);
    ~Member();
    Member(const Member&) = delete;
    Member& operator=(const Member&) = delete;

    const QString& offeredAddress() const { return m_offered; }
    QString networkOptions() const;                    // with which QEMU's user network offers it
    const QString& origin() const { return m_origin; } // where its connections to this host come from: see GuestOrigin
    // Empty until the guest uses one. In the shared network a guest that insists on another's address, or on one from
    // outside, is known by one that is free.
    const QString& address() const { return m_address; }
    void setAddress(const QString& address);

private:
    friend QCoro::Task<Endpoint> reach(QUuid, QString, quint16);
    friend QString cardOf(const QUuid&);
    friend std::optional<QUuid> machineAt(const QHostAddress& peer);
    friend QString leasesFile();
    static void writeLeases();
    QString freeAddress(const QString& preferred) const;

    const QString m_origin;
    const GuestArchitecture m_architecture;
    const QUuid m_machine;
    const QString m_macAddress, m_formerMACAddress;
    QString m_offered, m_address;
    const QString m_bridge;
    Forward m_forward;
};

} // namespace Platform::GuestNetwork

#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Virtualization/Network/AddressWatch.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include <QMap>
#include <QTimer>

namespace Platform {

class QemuProcess;

// The network card of a running machine as the host knows it: which address the guest uses, and the ways to its ports.
class NetworkLink : public TaskOwner {
public:
    struct Options {
        GuestArchitecture architecture;
        NetworkCard card;
        QString name;           // of the network's back end on the command line
        QString earlierAddress; // which the guest gets again if it is free
    };
    NetworkLink(QemuProcess& process, Options options);

    QString sharedNetworkOptions() const { return m_member.networkOptions(); } // for "-netdev user"
    QStringList watchArguments();
    QString origin() const; // for GuestWall::environment()
    bool isWalled() const;  // whether QEMU has heeded that

    const QString& guestsOwnAddress() const { return m_used.isEmpty() ? m_lost : m_used; }
    std::function<void(const QString& address)> onAddress; // by which GuestNetwork reaches it, also after a change

    // For a guest that comes back with its earlier address in mind: before it runs, and after.
    QCoro::Task<> restore();
    QCoro::Task<> reconnect(bool stoodStillForLong);

private:
    void saw(const QString& address);
    void take(const QString& address);
    QCoro::Task<> restWatch();
    QCoro::Task<> setCable(bool plugged);
    QCoro::Task<quint16> forward(quint16 port);

    QemuProcess& m_process;
    const Options m_options;
    GuestNetwork::Member m_member;
    AddressWatch m_watch;
    QString m_used;      // the guest's address
    QString m_lost;      // its earlier address, which belongs to another machine by now
    QString m_candidate; // another address from which it sends
    QTimer m_probation;  // until the candidate counts
    struct Way {
        QString guest; // its address, to which the port leads
        quint16 local = 0;
    };
    QMap<quint16, Way> m_ways; // to the guest's ports
    Turns m_turns;             // QEMU is asked for one way at a time
    bool m_watchRests = false, m_isUnplugged = false;
};

} // namespace Platform

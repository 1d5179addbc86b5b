#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QStringList>

namespace Platform {

// The command line of a machine's QEMU process, in two parts: what the guest sees decides whether a saved memory fits.
class MachineArguments {
public:
    // What the process finds and gets besides the configuration.
    struct Surroundings {
        int memory = -1;       // the guest's; descriptors as the process numbers them
        int share = -1;        // leads to who serves the shared folders
        int socketDevice = -1; // an opened vhost-vsock
        quint32 socketCID = 0; // the guest's number for socket connections
        QString sharedNetwork; // options with which QEMU joins GuestNetwork
    };

    MachineArguments(const MachineConfiguration& configuration, const Surroundings& surroundings);

    QString program() const { return m_program; }
    QStringList all() const { return m_hardware + m_backing; }
    const QStringList& hardware() const { return m_hardware; }

    // A disk's contents as a block node of that name; disks in the network are added to the running process.
    static QJsonObject blockNode(const MachineDisk& disk, const QString& name);
    // An image with a disc's file system is shown as a disc, any other as a disk.
    static bool isOptical(const MachineDisk& disk);
    static QString remoteSlot(qsizetype disk) { return QStringLiteral("slot%1").arg(disk); }
    // The device that a disk in the network is plugged into, without its place on the bus.
    static QString remoteSlotDevice(qsizetype disk);
    static constexpr auto shareSlot = "share-slot", networkName = "network";

private:
    void processor(const MachineConfiguration& configuration, const Surroundings& surroundings);
    void boot(const MachineConfiguration& configuration);
    void console(const MachineConfiguration& configuration);
    void disk(const MachineDisk& disk, qsizetype index);
    QString sataPort();
    void network(const NetworkCard& card, const Surroundings& surroundings);
    void device(const QString& text) { m_hardware << QStringLiteral("-device") << text; }
    void back(const char* option, const QString& value) { m_backing << QString::fromLatin1(option) << value; }
    void back(const char* option, const QJsonObject& value);

    QString m_program;
    QStringList m_hardware, m_backing;
    QString m_machine;
    bool m_isPC = false, m_hasKernel = false;
    int m_sataPorts = 0;
};

} // namespace Platform

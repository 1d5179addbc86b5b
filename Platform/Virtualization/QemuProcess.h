#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Virtualization/MonitorConnection.h"
#include "Platform/Virtualization/Network/NetworkLink.h"

namespace Platform {

// One QEMU process and its control connection, from launch to end, whatever machine it is. Used on the main thread.
// The process dies with this object and with the application.
class QemuProcess : public TaskOwner {
public:
    QemuProcess();
    ~QemuProcess();

    // Before the launch: what the command line is to name.
    int inherit(int descriptor); // returns its number in the process; has to stay open until the launch
    NetworkLink& joinNetwork(NetworkLink::Options options);

    struct Launch {
        QString program;
        QStringList arguments;
        QString monitorSocket; // where the arguments make it listen; empty: it gets a connection of ours
        std::optional<SerialConsole> console;
        bool complainsOnConsole = false;
    };
    // Returns once QEMU answers: it has accepted its disks and its screen, and the guest waits for the command "cont".
    // After a failure the process is gone.
    QCoro::Task<> launch(Launch launch);

    qint64 pid() const { return m_process->pid(); }
    NetworkLink* network() const { return m_network.get(); }
    QCoro::Task<ChildProcess::Exit> exit() const; // of a launched one
    QString errorText() const;                    // what it complained about last
    bool wasKilled() const;                       // by another than us
    bool wasKilledForMemory() const;              // by a host that had none left
    void stop();                                  // pulls the plug; disks keep what the guest has written

    // Throws a VirtualMachineError when QEMU refuses, or has ended.
    QCoro::Task<QJsonValue> command(QString name, QJsonObject arguments = {});
    QCoro::Task<> pass(QString name, int descriptor);
    QCoro::Task<QString> version(); // "7.2.22": the running one's, which an update may have replaced

    // A guest that sleeps hears neither its power button nor anything else.
    QCoro::Task<bool> wake(); // whether it slept
    QCoro::Task<> pressPowerButton();

    // Plugs disks in the network into the buses named, and returns those that are left out, with the reason.
    QCoro::Task<QStringList> addRemoteDisks(QList<MachineDisk> disks, std::function<QString(qsizetype disk)> bus);

    // Fills `target`, a file of the same size, with one of the guest's disks as it is at one instant. The guest goes on
    // meanwhile, and holes stay holes. One copy at a time.
    QCoro::Task<> copyDisk(QString disk, QString target);
    QCoro::Task<> cancelDiskCopy(); // returns once there is none

    // Also when nobody asked for it: a window of QEMU's can pause the guest, and a full disk does.
    std::function<void(bool paused)> onPause;
    const std::optional<QString>& driveError() const { return m_driveError; } // which has halted the guest
    std::function<void()> onReset; // the guest begins anew in the same process

protected:
    bool isRunning() const { return m_process && m_process->isRunning(); }
    QCoro::Task<> haltFor(QString driveError); // a guest that runs

private:
    struct Complaints;
    QCoro::Task<> connect(QString socket);
    QCoro::Task<> addRemoteNode(MachineDisk disk, QString name);
    QCoro::Task<> mirror(QString node);
    void hear(const QString& event, const QJsonObject& data);

    QList<int> m_descriptors;
    QStringList m_arguments;
    std::shared_ptr<Complaints> m_complaints;
    std::unique_ptr<ChildProcess> m_process;
    std::unique_ptr<MonitorConnection> m_monitor;
    std::unique_ptr<NetworkLink> m_network;
    quint64 m_killedBefore = 0; // by a host that was out of memory
    std::optional<QString> m_driveError;
    bool m_isStopped = false, m_isCopying = false, m_isCopyCancelled = false;
};

} // namespace Platform

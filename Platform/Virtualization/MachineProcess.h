#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Virtualization/AddressWatch.h"
#include "Platform/Virtualization/GuestNetwork.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/MonitorConnection.h"
#include "Platform/Virtualization/SavedState.h"
#include "Platform/Virtualization/SharedFileSystem.h"
#include <QMap>

namespace Platform {

// One QEMU process and its control connection, from launch to end. Tasks that wait for it hold it.
class MachineProcess : public std::enable_shared_from_this<MachineProcess> {
public:
    // Launches a guest that waits for its first instruction. `earlier` names the address that it had, and its
    // memory may still have to come in.
    MachineProcess(const MachineConfiguration& configuration, const SavedState& earlier, bool awaitsMemory,
                   std::shared_ptr<SharedFileSystem> files);

    const QStringList& hardware() const { return m_hardware; }
    const std::shared_ptr<const GuestMemory>& memory() const { return m_memory; }
    QFuture<ChildProcess::Exit> exit() const { return m_process->exit(); }
    QString errorText() const; // what it complained about last
    void stop() { m_process->stop(); }

    // Throws a VirtualMachineError when QEMU refuses, or has ended.
    QCoro::Task<QJsonValue> command(QString name, QJsonObject arguments = {});
    QCoro::Task<> pass(QString name, int descriptor);
    QCoro::Task<> leaveMemoryAlone(); // when it saves or restores: that is done here

    QCoro::Task<> addRemoteDisks(QList<MachineDisk> disks); // one that doesn't answer is left out

    // Images on the USB controller, by name.
    QCoro::Task<> plugImage(QString name, QString path);
    QCoro::Task<> unplugImage(QString name);

    QCoro::Task<> plugClipboard();
    QCoro::Task<> unplugClipboard();

    QCoro::Task<> plugShare(QString tag, std::shared_ptr<SharedFileSystem> files);
    QCoro::Task<> unplugShare(); // the guest has to run, and to agree

    // Takes the guest's own address from a saved state, instead of waiting for its packets.
    QCoro::Task<> continueNetwork(SavedState earlier);
    QCoro::Task<> reconnectNetwork(); // after the guest runs again
    const GuestNetwork::Member* network() const { return m_member.get(); }

    std::function<void(const QString& event)> onEvent;
    std::function<void(const QString& address)> onAddress; // the guest's own

private:
    struct Complaints;
    QCoro::Task<quint16> forward(QString address, quint16 port);
    QCoro::Task<> waitUntilGone(QString device, std::chrono::milliseconds limit);
    QCoro::Task<> release(QString command, QJsonObject arguments,
                          std::chrono::milliseconds limit = std::chrono::seconds(5));
    void foundAddress(const QString& address);

    QStringList m_hardware;
    const std::shared_ptr<const GuestMemory> m_memory;
    std::unique_ptr<GuestNetwork::Member> m_member;
    std::unique_ptr<AddressWatch> m_watch;
    std::shared_ptr<Complaints> m_complaints;
    std::unique_ptr<MonitorConnection> m_monitor;
    std::unique_ptr<ChildProcess> m_process;
    bool m_linkIsDown = false;
};

} // namespace Platform

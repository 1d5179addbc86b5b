#pragma once
#include "Platform/Virtualization/Memory/GuestMemory.h"
#include "Platform/Virtualization/QemuProcess.h"
#include "Platform/Virtualization/Screen/ClipboardPort.h"
#include "Platform/Virtualization/Screen/ScreenConnection.h"
#include "Platform/Virtualization/SharedFolders/SharedFileSystem.h"
#include <QLocalSocket>

namespace Platform {

// The process of a VirtualMachine: its memory is ours, and its devices come and go while it runs.
class MachineProcess : public QemuProcess {
public:
    MachineProcess(MachineConfiguration configuration, const QString& earlierAddress);

    // With `files` the device for shared folders is there from the start.
    QCoro::Task<> launch(bool awaitsMemory, std::shared_ptr<SharedFileSystem> files);

    const QStringList& hardware() const { return m_hardware; }
    bool hasSocketDevice() const { return m_hasSocketDevice; } // which depends on the host
    const std::shared_ptr<const GuestMemory>& memory() const { return m_memory; }

    // Saves or restores the devices at a file's position; the memory is left to whoever calls.
    QCoro::Task<> saveDevices(int file);
    QCoro::Task<> restoreDevices(int file);

    // Images on the USB controller, by name.
    QCoro::Task<> plugImage(QString name, MachineDisk disk);
    QCoro::Task<> unplugImage(QString name);

    QCoro::Task<std::shared_ptr<ScreenConnection>> screen();
    QCoro::Task<> releaseKeys(); // while the guest runs: else it never hears of it

    QCoro::Task<> plugClipboard();
    ClipboardPort* clipboard() const { return m_clipboard.get(); } // null until it is plugged in

    QCoro::Task<> plugShare(std::shared_ptr<SharedFileSystem> files);
    QCoro::Task<> unplugShare(); // a running guest is asked first

private:
    QCoro::Task<> haltBeforeDriveIsFull();
    QCoro::Task<> transferDevices(QString direction, int file);
    QCoro::Task<> plugDrive(QString name, bool isOptical);
    QCoro::Task<> addSocket(QString name, int descriptor); // as a character device
    QCoro::Task<bool> has(QString device);
    QCoro::Task<> unplug(QString device, std::chrono::milliseconds limit = std::chrono::seconds(5));
    QCoro::Task<> insist(QString name, QJsonObject arguments,
                         std::chrono::milliseconds limit = std::chrono::seconds(5));

    QCoro::Task<bool> isSlotAttended(); // the guest hears a request to let go of the shared folders
    QCoro::Task<> switchSlotOff();
    QCoro::Task<> connectToBus();
    QCoro::Task<int> accessSlotControl(QString request);

    const MachineConfiguration m_configuration;
    const std::shared_ptr<const GuestMemory> m_memory;
    QStringList m_hardware;
    bool m_hasSocketDevice = false;
    std::unique_ptr<QLocalSocket> m_bus;
    std::unique_ptr<ClipboardPort> m_clipboard;
    std::shared_ptr<ScreenConnection> m_screen;
    Turns m_screenTurns;
};

} // namespace Platform

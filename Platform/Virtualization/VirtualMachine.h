#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QCoroTask>
#include <functional>
#include <memory>

namespace Platform {

class GuestDisplay;

// A machine could not do what was asked of it; the text is for people.
class VirtualMachineError : public Error {
public:
    using Error::Error;
};

// One guest and its QEMU process. Used on the main thread. The guest dies with this object and with the application.
// Every operation completes exactly once, with success or a VirtualMachineError, also when the process dies meanwhile;
// it may be given up together with the machine.
class VirtualMachine {
public:
    enum class State { stopped, starting, running, pausing, paused, resuming, saving, restoring, stopping };

    explicit VirtualMachine(MachineConfiguration configuration);
    ~VirtualMachine();
    VirtualMachine(const VirtualMachine&) = delete;
    VirtualMachine& operator=(const VirtualMachine&) = delete;

    const MachineConfiguration& configuration() const;
    State state() const;
    bool canPause() const;
    bool canResume() const;
    bool canRequestStop() const;
    bool canStop() const;

    QCoro::Task<> start(); // a machine that has stopped may start again
    QCoro::Task<> pause();
    QCoro::Task<> resume();

    // Writes the paused or running guest's memory to a file, which appears only when it is complete. The machine is
    // paused afterwards, to be stopped; after a failure it goes on as before. What QEMU can't save is unplugged for it
    // and comes back with the guest: images, the clipboard's port, and the shared folders, which the guest has to mount
    // again. A guest that doesn't let go of these makes it fail.
    QCoro::Task<> saveState(QString file);
    // Brings a stopped machine back, paused. Fails when its hardware, disks' sizes or identity differ from the saved
    // ones; the machine is then stopped and may start afresh.
    QCoro::Task<> restoreState(QString file);

    QCoro::Task<> requestStop(); // presses the power button
    QCoro::Task<> stop();        // pulls the plug; disks keep what the guest has written

    std::function<void(State)> onStateChange;
    // The guest ended by itself: shut down from inside (no error), or halted by one. After the state has changed.
    std::function<void(std::optional<QString> error)> onStop;
    // The guest uses an address of its own in the network, or does again after a restore.
    std::function<void(const QString& address)> onAddress;

    // Read-only images on the USB controller of a running machine.
    QCoro::Task<QString> attachImage(QString path); // returns its name for detaching
    QCoro::Task<> detachImage(QString name);

    QCoro::Task<> setMemoryTarget(qint64 bytes); // the guest's balloon gives the rest back to the host
    // Asks the guest's driver for another resolution, and returns what the guest shows then.
    QCoro::Task<QSize> resizeDisplay(QSize pixels);
    QCoro::Task<> setSharedFolders(QList<SharedFolder> folders);

    // A new view of the guest's screen; several may be open.
    QCoro::Task<std::unique_ptr<GuestDisplay>> openDisplay();

private:
    class Machine;
    std::shared_ptr<Machine> m;
};

} // namespace Platform

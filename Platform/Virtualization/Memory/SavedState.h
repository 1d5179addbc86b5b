#pragma once
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "Platform/Virtualization/GuestHost.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include "Platform/Virtualization/Memory/GuestMemory.h"
#include <QList>
#include <QString>
#include <QStringList>
#include <memory>

namespace Platform {

// A file that holds a machine in the middle of its work: a description of the hardware that it fits, the guest's
// memory, and what QEMU knows of the devices. These calls wait for the disk.
struct SavedState {
    QStringList hardware;    // as the guest saw it
    QList<qint64> diskSizes; // bytes; 0 for one in the network
    QString guestAddress;
    bool hadSharesMounted = false, wasShuttingDown = false;
    bool hasClipboard = false; // a port for it, which older files lack
    qint64 size = 0; // bytes: what the guest holds takes as much of the host's memory as it does in the file

    // What may change in a machine's configuration behind its guest's back. Older files don't say.
    struct Disk {
        QString name; // for people; no file is opened by it
        MachineDisk::Bus bus = MachineDisk::Bus::virtio;
        bool isImage = false, isOptical = false; // an image is a read-only file
        static void fields(auto& f) {
            f.required("name", &Disk::name);
            f.required("bus", &Disk::bus);
            f.required("isImage", &Disk::isImage);
            f.required("isOptical", &Disk::isOptical);
        }
    };
    QList<Disk> disks;
    int displayWidth = 0, displayHeight = 0;
    QString identifier, macAddress;                   // a machine that is made from another gets its own
    bool isOnBridge = false, hasSocketDevice = false; // older files don't say

    // What wrote it. Older files don't say.
    QString qemu;                           // its version
    std::optional<HostProcessor> processor; // which ran the guest, unless that was emulated

    static void fields(auto& f) {
        f.required("hardware", &SavedState::hardware);
        f.required("diskSizes", &SavedState::diskSizes);
        f.field("guestAddress", &SavedState::guestAddress);
        f.field("hadSharesMounted", &SavedState::hadSharesMounted);
        f.field("wasShuttingDown", &SavedState::wasShuttingDown);
        f.field("hasClipboard", &SavedState::hasClipboard);
        f.field("disks", &SavedState::disks);
        f.field("displayWidth", &SavedState::displayWidth);
        f.field("displayHeight", &SavedState::displayHeight);
        f.field("identifier", &SavedState::identifier);
        f.field("macAddress", &SavedState::macAddress);
        f.field("isOnBridge", &SavedState::isOnBridge);
        f.field("hasSocketDevice", &SavedState::hasSocketDevice);
        f.field("qemu", &SavedState::qemu);
        f.field("processor", &SavedState::processor);
    }

    static SavedState describe(const MachineConfiguration& configuration); // its disks, display and identity
    // The configuration with the saved processors, memory, display, identity and images: those that have come since are
    // left out, and those that have gone get stand-ins. So does the network or sound of a guest that is to have none.
    MachineConfiguration asSaved(MachineConfiguration configuration) const;
    GuestArchitecture architecture() const;
    bool isAccelerated() const; // its guest goes on only on a processor of the same kind
    bool fits(const SavedState& other) const;

    static SavedState read(const QString& path, Descriptor& file);

    // Why a guest can't go on from it: the one answer for every road on which memory comes back, to be asked before
    // anything is given away for it.
    struct Obstacle {
        QString text;
        bool mayPass = false;      // trying again may help
        bool exhaustsHost = false; // it could go on, at the cost of other programs
        bool suitsOthers = false;  // another computer could read it, or another QEMU
        QStringList changedDisks = {};
    };
    struct Machine {          // that the guest is to come back to
        QStringList ownDisks; // in the machine's order, without read-only ones and those in the network
        qsizetype networkDisks = 0;
        QString addressOnBridge;      // of its card. Elsewhere a guest may keep the one that it knows
        bool mayHaveRunSince = false; // a snapshot's: what can't be told counts as changed then
        static Machine of(const MachineConfiguration& configuration);
    };
    std::optional<Obstacle> obstacle(const GuestHost& host, const Machine& machine) const;
    QStringList changedDisks(const Machine& machine) const; // written since, or put back as they were before

    static QStringList ownDisks(const MachineConfiguration& configuration);
    // The guest has parts of its file systems in its memory, and would spoil another disk in the place of one that it
    // knows. So the file also says when its disks were written last, which is certain only once QEMU has closed them.
    static void addDiskTimes(const QString& path, const MachineConfiguration& configuration);
    // Fills the guest's memory; the descriptor then stands at the devices.
    static void load(int file, const GuestMemory& memory, std::stop_token stop);

    // For a file that is to hold the memory. Throws NoRoom.
    static PromisedRoom promiseRoom(const QString& path, const GuestMemory& memory, PromisedRoom::When when);

    // Writes a state that appears in its place when it is complete.
    class Writer {
    public:
        Writer(const QString& path, const QString& draftName, const SavedState& state,
               std::shared_ptr<const GuestMemory> memory, PromisedRoom room);
        int devices() const { return m_file.descriptor(); } // write them here
        // Writes what it can of the memory while the guest still runs, so that less is left for the end.
        void writeAhead(std::stop_token stop);
        void complete(); // with the memory as it is now; takes as long as the drive does
        void commit();

    private:
        QString m_path;
        std::shared_ptr<const GuestMemory> m_memory;
        GuestMemory::Saved m_saved;
        PromisedRoom m_room;
        NewFile m_file; // for its owner only: the memory holds the guest's secrets
    };

private:
    qint64 withoutZeros() const;
    struct DiskTimes {
        qint64 memory = 0;         // when the saved memory itself was written, in seconds
        QList<qint64> disks;       // when they were, in seconds
        QList<qint64> nanoseconds; // of the disks' times, beyond whole seconds; older files lack them
        static void fields(auto& f) {
            f.required("memory", &DiskTimes::memory);
            f.required("disks", &DiskTimes::disks);
            f.field("nanoseconds", &DiskTimes::nanoseconds);
        }
    };
    std::optional<DiskTimes> m_times; // unless it was copied without its own
    QString m_path;                   // that it was read from
};

} // namespace Platform

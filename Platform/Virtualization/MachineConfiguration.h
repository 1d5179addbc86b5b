#pragma once
#include "Platform/Foundation/Error.h"
#include <QList>
#include <QSize>
#include <QString>
#include <QUuid>
#include <optional>

// What a virtual machine consists of. Plain records: VirtualMachine turns them into a running guest.
namespace Platform {

enum class GuestArchitecture { aarch64, x86_64 };

// Starts a kernel directly. Without a kernel the machine boots by UEFI.
struct LinuxKernel {
    QString path;
    QString initialRAMDisk; // may be empty
    QString commandLine;
    bool operator==(const LinuxKernel&) const = default;
};

struct MachineDisk {
    enum class Bus { virtio, nvme, usb };
    // When a write counts as done: on the disk, in the host's memory until the guest flushes, or for ever.
    enum class Caching { writeThrough, writeBack, unsafe };

    QString source; // a raw image, or the nbd:// or nbds:// address of a disk in the network
    Bus bus = Bus::virtio;
    Caching caching = Caching::writeBack;
    bool readOnly = false;
    // Holds the place of a read-only image that a saved guest knows, but that is no longer there. It reads as zeros.
    struct StandIn {
        qint64 size = 0;
        bool isOptical = false;
        bool operator==(const StandIn&) const = default;
    };
    std::optional<StandIn> standIn;
    bool operator==(const MachineDisk&) const = default;

    bool isRemote() const {
        return !standIn && source.startsWith(QLatin1StringView("nbd"), Qt::CaseInsensitive) &&
               source.contains(QLatin1StringView("://"));
    }
};

struct NetworkCard {
    QString macAddress;            // of a single card, else it gets a common one
    QString bridge;                // one of HostBridges::available(); empty: the shared network of GuestNetwork
    QString formerMACAddress = {}; // which a guest whose memory was saved under it keeps until it is off
    bool operator==(const NetworkCard&) const = default;

    QString usedMACAddress() const;   // in lower case; the host knows the machine by it
    QString guestsMACAddress() const; // the same, as the guest sees it
};

struct SharedFolder {
    QString name; // as the guest sees it below the mount point
    QString path;
    bool readOnly = false;
    bool operator==(const SharedFolder&) const = default;
};

// Folders of the host under one tag: `mount -t virtiofs TAG /mnt` shows one folder each. The set changes while the
// guest runs.
struct FolderShare {
    QString tag;
    QList<SharedFolder> folders;
    bool operator==(const FolderShare&) const = default;
};

// Where the guest's console reads what is typed, and writes: descriptors that stay the caller's.
struct SerialConsole {
    int input = -1;
    int output = -1;
    bool operator==(const SerialConsole&) const = default;
};

struct MachineConfiguration {
    GuestArchitecture architecture = GuestArchitecture::aarch64;
    QUuid identifier; // the guest's own, as its firmware tells it
    int processors = 1;
    qint64 memory = qint64(1) << 30; // bytes
    bool nestedVirtualization = false;

    std::optional<LinuxKernel> kernel;
    QString firmwareVariables; // the UEFI variable store; made when it doesn't exist. Unused with a kernel

    QList<MachineDisk> disks; // the firmware tries them in this order
    std::optional<NetworkCard> network;
    std::optional<QSize> display; // brings a keyboard and an absolute pointer along
    std::optional<FolderShare> share;
    std::optional<SerialConsole> serialConsole;
    std::optional<QString> soundDriver; // for a sound card: HostSound::driver()
    bool clipboard = false;             // a port for the guest's clipboard agent, see GuestDisplay
    bool socketDevice = false;          // where the host has one

    bool operator==(const MachineConfiguration&) const = default;
};

// What this host allows a machine of either architecture.
namespace MachineLimits {
inline constexpr int minimumProcessors = 1;
int maximumProcessors();
inline constexpr qint64 minimumMemory = qint64(128) << 20;
qint64 maximumMemory();
bool isAccelerated(GuestArchitecture architecture); // else the processor is emulated
bool supportsNestedVirtualization(GuestArchitecture architecture);
} // namespace MachineLimits

namespace HostSound {
// QEMU's name for the sound system that answers, "none" without one. Asking it may take a moment.
QString driver();
} // namespace HostSound

// Bridges of this host that its administrator lets machines join.
namespace HostBridges {
QStringList available();
}

} // namespace Platform

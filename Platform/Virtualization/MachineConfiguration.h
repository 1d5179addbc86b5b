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

// Whether the host's own processor runs a guest, by KVM. Else it is emulated, many times slower: because the host has
// nothing to offer such a guest, doesn't let this user have it, or lends it to another hypervisor.
enum class Acceleration { available, none, denied, busy };

// Starts a kernel directly. Without a kernel the machine boots by UEFI.
struct LinuxKernel {
    QString path;
    QString initialRAMDisk; // may be empty
    QString commandLine;
    bool operator==(const LinuxKernel&) const = default;
};

struct MachineDisk {
    enum class Bus { virtio, nvme, usb, sata }; // SATA: on a PC, and not for a disk that can't be written to
    // When a write counts as done: on the disk, in the host's memory until the guest flushes, or for ever.
    enum class Caching { writeThrough, writeBack, unsafe };

    QString source; // a raw image, or the nbd:// or nbds:// address of a disk in the network
    Bus bus = Bus::virtio;
    Caching caching = Caching::writeBack;
    bool readOnly = false;
    bool isFolder = false; // shown as a FAT disk that can't be written to. QEMU follows the links in it
    QString overlay = {};  // a new file for what the guest writes to a disk in the network, which stays as it is
    // Holds the place of a read-only image that a saved guest knows, but that is no longer there. It reads as zeros.
    struct StandIn {
        qint64 size = 0;
        bool isOptical = false;
        bool operator==(const StandIn&) const = default;
    };
    std::optional<StandIn> standIn;
    bool takesIOUring = false; // see MachineLimits
    bool operator==(const MachineDisk&) const = default;

    bool isRemote() const {
        return !standIn && source.startsWith(QLatin1StringView("nbd"), Qt::CaseInsensitive) &&
               source.contains(QLatin1StringView("://"));
    }
};

struct NetworkCard {
    QString macAddress;            // of a single card, else it gets a common one
    QString bridge;                // one of HostBridges::available(); empty: the shared network of GuestNetwork
    bool isVirtIO = true;          // else one that every PC guest knows
    bool isBehindBridge = false;   // a PCI bridge with nothing else: imported guests know their card by that place
    QString formerMACAddress = {}; // which a guest whose memory was saved under it keeps until it is off
    QString formerPacketSize = {}; // likewise: for a short time they had larger ones
    QUuid machine = {};            // whose it is: GuestNetwork knows it by that, whatever address the guest takes
    bool isUnplugged = false;      // there is nothing behind it
    bool operator==(const NetworkCard&) const = default;

    QString usedMACAddress() const;   // in lower case
    QString guestsMACAddress() const; // as the guest sees it: the former one, if there is one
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

// Where the guest's console reads what is typed, and writes: descriptors that stay the caller's. A PC calls it ttyS0,
// an ARM64 machine hvc0.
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
    Acceleration acceleration = Acceleration::none; // as MachineLimits says

    std::optional<LinuxKernel> kernel;
    QString firmwareVariables; // the UEFI variable store; made when it doesn't exist. Unused with a kernel
    bool hasBIOS = false;      // a PC boots its disks by that, in place of UEFI
    bool secureBoot = false;   // what SecureBoot says of that store; a PC has other firmware for it

    QList<MachineDisk> disks; // the firmware tries them in this order
    std::optional<NetworkCard> network;
    std::optional<QSize> display; // brings a keyboard and an absolute pointer along
    std::optional<FolderShare> share;
    std::optional<SerialConsole> serialConsole;
    std::optional<QString> soundDriver; // for a sound card: HostSound::driver()
    bool isWindows = false;             // which wants a clock and a screen of its own kind
    QString windowsFeatures;            // of a PC's processor: HostProcessor::windowsFeatures()
    bool clipboard = false;             // a port for the guest's clipboard agent
    bool socketDevice = false;          // where the host has one

    bool operator==(const MachineConfiguration&) const = default;
};

// What this host allows a machine of either architecture.
namespace MachineLimits {
inline constexpr int minimumProcessors = 1;
int maximumProcessors();
inline constexpr qint64 minimumMemory = qint64(128) << 20;
qint64 maximumMemory();
Acceleration acceleration(GuestArchitecture architecture); // at this moment; asking takes one
bool supportsNestedVirtualization(GuestArchitecture architecture, Acceleration acceleration);
// Whether the kernel may serve this disk by io_uring, which wakes no thread for each request. Waits for its drive.
bool takesIOUring(const QString& image);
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

#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QUrl>
#include <fcntl.h>

namespace Platform {

using namespace Qt::StringLiterals;

// Every device keeps its place whatever else a machine has: guests name their network cards and disks after it. A PC's
// card stands where QEMU puts the first one by itself.
namespace Slot {
enum { display = 1, network, usb, entropy, balloon, ports, audio, sockets, share, sata, firstDisk = 0x10, disks = 15 };
constexpr int usbOfPC = 2, networkOfPC = 3;
} // namespace Slot

void MachineArguments::back(const char* option, const QJsonObject& value) {
    back(option, QString::fromUtf8(QJsonDocument(value).toJson(QJsonDocument::Compact)));
}

MachineArguments::MachineArguments(const MachineConfiguration& configuration, const Surroundings& surroundings)
    : m_isPC(configuration.architecture == GuestArchitecture::x86_64)
    , m_hasKernel(configuration.kernel) {
    m_hardware << u"-nodefaults"_s << u"-no-user-config"_s;
    back("-display", configuration.display ? u"dbus,p2p=yes"_s : u"none"_s); // see ScreenConnection
    processor(configuration, surroundings);
    boot(configuration);
    m_hardware << u"-uuid"_s << configuration.identifier.toString(QUuid::WithoutBraces);

    if (configuration.isWindows) back("-rtc", u"base=localtime"_s);
    // Asleep it would still count as running, and answer nobody. "Shut Down" could put it there.
    if (configuration.isWindows && m_isPC)
        for (const char* sleep : {"disable_s3", "disable_s4"})
            back("-global", u"ICH9-LPC.%1=1"_s.arg(QLatin1StringView(sleep)));
    // Halted, a guest can go on once its drive is back. Told of an error, it would give up its file systems.
    for (const char* disk : {"virtio-blk-device", "ide-hd", "usb-storage"})
        back("-global", u"%1.werror=stop"_s.arg(QLatin1StringView(disk)));

    device(u"qemu-xhci,id=usb,p2=8,p3=8,addr=%1"_s.arg(m_isPC ? Slot::usbOfPC : Slot::usb));
    device(u"virtio-rng-pci,addr=%1"_s.arg(Slot::entropy));
    device(u"virtio-balloon-pci,id=balloon,deflate-on-oom=on,free-page-reporting=on,addr=%1"_s.arg(Slot::balloon));
    device(u"virtio-serial-pci,id=ports,addr=%1"_s.arg(Slot::ports));
    console(configuration);
    if (configuration.display) {
        if (configuration.isWindows && !m_isPC) // without a driver it draws only where the firmware did
            device(u"ramfb,id=display"_s);
        else
            device(u"%1,id=display,xres=%2,yres=%3,addr=%4"_s.arg(m_isPC ? u"virtio-vga"_s : u"virtio-gpu-pci"_s)
                       .arg(configuration.display->width())
                       .arg(configuration.display->height())
                       .arg(Slot::display));
        if (!m_isPC) device(u"usb-kbd,bus=usb.0"_s); // a PC has one of its own, which every guest knows
        device(u"usb-tablet,bus=usb.0"_s);
    }
    if (configuration.network) network(*configuration.network, surroundings);
    if (configuration.soundDriver) {
        back("-audiodev", *configuration.soundDriver + u",id=audio"_s);
        device(u"ich9-intel-hda,addr=%1"_s.arg(Slot::audio));
        device(u"hda-duplex,audiodev=audio"_s);
    }
    if (surroundings.socketDevice >= 0) // its number changes with every run, and the guest expects that
        back("-device", u"vhost-vsock-pci,guest-cid=%1,vhostfd=%2,addr=%3"_s.arg(surroundings.socketCID)
                            .arg(surroundings.socketDevice)
                            .arg(Slot::sockets));
    if (configuration.share)
        device(u"pcie-root-port,id=%1,chassis=1,addr=%2"_s.arg(QLatin1StringView(shareSlot)).arg(Slot::share));
    if (surroundings.share >= 0) { // which saved hardware lacks
        back("-chardev", u"socket,id=share,fd=%1"_s.arg(surroundings.share));
        back("-device", u"vhost-user-fs-pci,id=share-device,bus=%1,chardev=share,queue-size=1024,tag=%2"_s.arg(
                            QLatin1StringView(shareSlot), QString(configuration.share->tag).replace(u","_s, u",,"_s)));
    }
    for (qsizetype i = 0; i < configuration.disks.size(); ++i) disk(configuration.disks[i], i);
}

void MachineArguments::console(const MachineConfiguration& configuration) {
    if (configuration.serialConsole) back("-chardev", u"stdio,id=console,signal=off"_s);
    if (m_isPC) {
        // The port is always there, so that a saved memory fits whether or not somebody listens.
        if (!configuration.serialConsole) back("-chardev", u"null,id=console"_s);
        device(u"isa-serial,chardev=console"_s);
    } else if (configuration.serialConsole) {
        device(u"virtconsole,chardev=console"_s);
    }
}

void MachineArguments::processor(const MachineConfiguration& configuration, const Surroundings& surroundings) {
    const bool accelerated = configuration.acceleration == Acceleration::available;
    m_program = QEMUPackages::program(configuration.architecture);
    // A fixed version, the newest that Debian 12 and 13 both have: a saved memory fits no other. QEMU drops it at the
    // end of 2028. Before that, take a newer one: whatever is off then starts with it, and what is hibernated must be
    // started and shut down under the old one first.
    // Which memories outlive an update of QEMU, SavedState::obstacle() says.
    m_machine = m_isPC ? u"pc-q35-7.2"_s : u"virt-7.2,gic-version=3"_s;
    QString model = accelerated ? u"host"_s : m_isPC ? u"max"_s : u"cortex-a76"_s;
    if (!m_isPC && !accelerated && configuration.nestedVirtualization) m_machine += u",virtualization=on"_s;
    // An emulated processor keeps them: without, system calls were seen to return garbage to the guest.
    if (m_isPC && accelerated && !configuration.nestedVirtualization) model += u",-vmx,-svm"_s;
    if (!configuration.windowsFeatures.isEmpty()) {
        model += configuration.windowsFeatures;
        m_machine += u",hpet=off"_s; // a clock that QEMU has to answer for
        back("-global", u"mc146818rtc.lost_tick_policy=slew"_s);
    }
    if (m_isPC) // on an ARM64 host all its processors would share one thread
        m_hardware << u"-accel"_s << (accelerated ? u"kvm"_s : u"tcg,thread=multi"_s);
    else
        m_machine += accelerated ? u",accel=kvm"_s : u",accel=tcg"_s;
    // A host may have another interrupt controller. Saved memories know it under the first name.
    if (!m_isPC && accelerated) back("-machine", u"gic-version=host"_s);

    m_hardware << u"-cpu"_s << model << u"-smp"_s << QString::number(configuration.processors) << u"-m"_s
               << u"%1M"_s.arg(configuration.memory >> 20);
    // Huge pages need the alignment.
    back("-object", u"memory-backend-file,id=memory,share=on,align=2M,size=%1M,mem-path=/dev/fd/%2"_s
                        .arg(configuration.memory >> 20)
                        .arg(surroundings.memory));
    m_machine += u",memory-backend=memory"_s;
}

void MachineArguments::boot(const MachineConfiguration& configuration) {
    if (const auto& kernel = configuration.kernel) {
        back("-kernel", kernel->path);
        if (!kernel->initialRAMDisk.isEmpty()) back("-initrd", kernel->initialRAMDisk);
        back("-append", kernel->commandLine);
    } else if (!configuration.hasBIOS) {
        const auto flash = [this](const QString& name, const QString& path, bool readOnly) {
            const QJsonObject file{{u"driver"_s, u"file"_s}, {u"filename"_s, path}};
            back("-blockdev",
                 {{u"driver"_s, u"raw"_s}, {u"node-name"_s, name}, {u"read-only"_s, readOnly}, {u"file"_s, file}});
        };
        flash(u"firmware"_s,
              Firmware::code(configuration.architecture, configuration.secureBoot, configuration.firmwareVariables),
              true);
        flash(u"variables"_s, configuration.firmwareVariables, false);
        m_machine += u",pflash0=firmware,pflash1=variables"_s;
        if (m_isPC && configuration.secureBoot) { // else the guest could write its own keys
            m_machine += u",smm=on"_s;
            m_hardware << u"-global"_s << u"driver=cfi.pflash01,property=secure,value=on"_s;
        }
    }
    m_hardware << u"-machine"_s << m_machine;
    // A PC's firmware would take over the slots that are worked from outside.
    if (m_isPC) m_hardware << u"-global"_s << u"ICH9-LPC.acpi-pci-hotplug-with-bridge-support=off"_s;
}

void MachineArguments::network(const NetworkCard& card, const Surroundings& surroundings) {
    // A saved memory that knows the shared network needs one of its kind.
    const QString way = card.isUnplugged        ? u"user,restrict=on"_s
                        : card.bridge.isEmpty() ? u"user,"_s + surroundings.sharedNetwork
                                                : u"bridge,br="_s + card.bridge;
    back("-netdev", way + u",id="_s + networkName);
    const int slot = m_isPC ? Slot::networkOfPC : Slot::network;
    if (card.isBehindBridge) device(u"pcie-root-port,id=card-port,chassis=200,addr=%1"_s.arg(slot));
    device(u"%1,id=card,netdev=%2,romfile=,mac=%3,%4"_s.arg(
        card.isVirtIO ? u"virtio-net-pci"_s : u"e1000e"_s, networkName, card.guestsMACAddress(),
        (card.isBehindBridge ? u"bus=card-port"_s : u"addr=%1"_s.arg(slot)) +
            (card.formerPacketSize.isEmpty() ? QString() : u",host_mtu="_s + card.formerPacketSize)));
}

QJsonObject MachineArguments::blockNode(const MachineDisk& disk, const QString& name) {
    QJsonObject storage;
    if (disk.standIn) {
        storage = {{u"driver"_s, u"null-co"_s}, {u"size"_s, disk.standIn->size}, {u"read-zeroes"_s, true}};
    } else if (disk.isFolder) {
        storage = {{u"driver"_s, u"vvfat"_s}, {u"dir"_s, disk.source}};
    } else if (disk.isRemote()) {
        const QUrl url(disk.source);
        const QJsonObject server{
            {u"type"_s, u"inet"_s}, {u"host"_s, url.host()}, {u"port"_s, QString::number(url.port(10809))}};
        storage = {{u"driver"_s, u"nbd"_s},
                   {u"server"_s, server},
                   {u"export"_s, url.path().mid(1)},
                   {u"open-timeout"_s, 15},
                   {u"reconnect-delay"_s, 15}};
        if (url.scheme().compare(u"nbds"_s, Qt::CaseInsensitive) == 0) {
            storage.insert(u"tls-creds"_s, u"authorities"_s);
            storage.insert(u"tls-hostname"_s, url.host());
        }
    } else {
        storage = {{u"driver"_s, u"file"_s}, {u"filename"_s, disk.source}};
        if (disk.takesIOUring) storage.insert(u"aio"_s, u"io_uring"_s);
    }
    const QJsonObject cache{{u"no-flush"_s, disk.caching == MachineDisk::Caching::unsafe}};
    storage.insert(u"discard"_s, u"unmap"_s);
    storage.insert(u"cache"_s, cache);
    storage.insert(u"read-only"_s, disk.readOnly);
    return {
        {u"driver"_s, u"raw"_s},    {u"node-name"_s, name}, {u"read-only"_s, disk.readOnly},
        {u"discard"_s, u"unmap"_s}, {u"cache"_s, cache},    {u"detect-zeroes"_s, disk.readOnly ? u"off"_s : u"unmap"_s},
        {u"file"_s, storage}};
}

bool MachineArguments::isOptical(const MachineDisk& disk) {
    if (disk.standIn) return disk.standIn->isOptical;
    if (!disk.readOnly || disk.isFolder) return false;
    // A guest may have put a pipe in its place, whose other end nobody opens.
    const Descriptor image(::open(QFile::encodeName(disk.source).constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    char mark[5];
    return ::pread(image.get(), mark, sizeof mark, 32769) == sizeof mark &&
           QByteArrayView(mark, sizeof mark) == "CD001";
}

QString MachineArguments::remoteSlotDevice(qsizetype disk) {
    // Without a power switch the firmware finds what was plugged in before the start.
    return u"pcie-root-port,id=%1,chassis=%2,power_controller_present=off"_s.arg(remoteSlot(disk)).arg(disk + 2);
}

void MachineArguments::disk(const MachineDisk& disk, qsizetype index) {
    const QString name = u"disk%1"_s.arg(index);
    const QString place = u"0x%1.%2"_s.arg(Slot::firstDisk + index % Slot::disks, 0, 16).arg(index / Slot::disks);
    if (disk.isRemote()) {
        device(remoteSlotDevice(index) + u",multifunction=on,addr="_s + place);
        return;
    }
    back("-blockdev", blockNode(disk, name));
    // A PC boots its kernel from a ROM that comes first.
    const QString common = u",drive=%1,bootindex=%2"_s.arg(name).arg(m_isPC && m_hasKernel ? index + 1 : index);
    const QString cache =
        disk.caching == MachineDisk::Caching::writeThrough ? u",write-cache=off"_s : u",write-cache=on"_s;
    if (disk.bus == MachineDisk::Bus::usb && isOptical(disk)) {
        device(u"usb-bot,id=bot%1,bus=usb.0"_s.arg(index));
        device(u"scsi-cd,bus=bot%1.0%2"_s.arg(index).arg(common));
    } else if (disk.bus == MachineDisk::Bus::sata) {
        const QString port = sataPort();
        device(isOptical(disk) ? u"ide-cd,bus="_s + port + common : u"ide-hd,bus="_s + port + common + cache);
    } else if (disk.bus == MachineDisk::Bus::usb) {
        device(u"usb-storage,bus=usb.0"_s + common + cache);
    } else if (disk.bus == MachineDisk::Bus::nvme) {
        device(u"nvme,serial=%1,multifunction=on,addr=%2"_s.arg(name, place) + common + cache);
    } else {
        device(u"virtio-blk-pci,multifunction=on,addr="_s + place + common + cache);
    }
}

// The board has six, and further ones come with controllers of their own.
QString MachineArguments::sataPort() {
    const int controller = m_sataPorts / 6, port = m_sataPorts++ % 6;
    if (controller == 0) return u"ide.%1"_s.arg(port);
    if (port == 0)
        device(u"ich9-ahci,id=sata%1,multifunction=on,addr=0x%2.%3"_s.arg(controller)
                   .arg(Slot::sata, 0, 16)
                   .arg(controller - 1));
    return u"sata%1.%2"_s.arg(controller).arg(port);
}

} // namespace Platform

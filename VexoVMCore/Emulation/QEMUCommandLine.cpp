#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include <QDir>
#include <algorithm>

std::optional<QString> QEMUEmulationEngine::locateQEMUX86Binary() {
    return VexoBinaryLocator::locate(QStringLiteral("qemu-system-x86_64"),
                                     {QStringLiteral("/opt/homebrew/bin"), QStringLiteral("/usr/local/bin")});
}

QString QEMUEmulationEngine::escapeQEMUOptionValue(const QString& value) {
    return QString(value).replace(QStringLiteral(","), QStringLiteral(",,"));
}

namespace {

// The four places on a legacy machine's IDE cables. What finds none goes to further controllers.
class LegacyDisks {
public:
    explicit LegacyDisks(bool hasInstaller) {
        if (hasInstaller) m_free.removeOne(2); // the usual place of a disc drive
    }
    QStringList add(const QString& drive, const QString& device) {
        if (!m_free.isEmpty())
            return {QStringLiteral("-drive"), drive + QStringLiteral(",if=ide,index=%1").arg(m_free.takeFirst())};
        const int controller = m_further / 6, port = m_further % 6;
        QStringList arguments;
        if (port == 0) // behind the other devices: the guest knows its network card by its place
            arguments << QStringLiteral("-device")
                      << QStringLiteral("ich9-ahci,id=ahci%1,addr=0x%2").arg(controller).arg(0x10 + controller, 0, 16);
        const QString id = QStringLiteral("disk%1").arg(m_further++);
        return arguments << QStringLiteral("-drive") << drive + QStringLiteral(",if=none,id=") + id
                         << QStringLiteral("-device")
                         << QStringLiteral("%1,drive=%2,bus=ahci%3.%4").arg(device, id).arg(controller).arg(port);
    }

private:
    QList<int> m_free{0, 1, 2, 3};
    int m_further = 0;
};

} // namespace

QStringList QEMUEmulationEngine::buildArguments(const VMMachineSpec& machine, const CommandLineOptions& options) {
    const auto given = [](const std::optional<QString>& text) { return text && !text->isEmpty(); };
    // QEMU would take the start of a relative path for a protocol.
    const auto file = [](const QString& path) {
        return QStringLiteral("file=") + escapeQEMUOptionValue(QFileInfo(path).absoluteFilePath());
    };
    const auto writable = [&](const QString& path) {
        const QString way = Platform::MachineLimits::takesIOUring(path) ? QStringLiteral(",aio=io_uring") : QString();
        return file(path) + QStringLiteral(",format=raw") + way;
    };
    // Without a format, an image could name any file of the host as its contents.
    const auto disc = [&](const QString& path) {
        return file(path) + QStringLiteral(",format=raw,media=cdrom,readonly=on");
    };

    QStringList arguments;
    const auto add = [&](std::initializer_list<QString> more) { arguments << QStringList(more); };
    const auto device = [&](const QString& description) { add({QStringLiteral("-device"), description}); };

    LegacyDisks places(given(machine.isoInstallerPath));
    // Without "discard" the guest's trimming frees nothing. Halted, it can go on once its drive is back.
    const auto disk = [&](const QString& description) {
        arguments << places.add(description + ",discard=unmap,werror=stop", QStringLiteral("ide-hd"));
    };

    add({QStringLiteral("-name"), QStringLiteral("guest=") + escapeQEMUOptionValue(machine.name)});
    add({QStringLiteral("-machine"), QStringLiteral("pc")});
    // QEMU goes on to the next when KVM fails after all.
    if (options.accelerated) add({QStringLiteral("-accel"), QStringLiteral("kvm")});
    add({QStringLiteral("-accel"), QStringLiteral("tcg,thread=multi")});
    // Emulated after all, Windows can't have more than the first four.
    const QString features = options.windowsFeatures.section(u',', 0, 4);
    add({QStringLiteral("-cpu"), QStringLiteral("max") + features});
    add({QStringLiteral("-smp"), QString::number(std::clamp<qint64>(machine.cpuCount, 1, mostLegacyProcessors))});
    const qint64 leastMemory = machine.guestOS == VMGuestOS::other ? 256 : 512;
    add({QStringLiteral("-m"), QString::number(qMax(VMHostFit::memoryHere(machine) >> 20, leastMemory))});
    device(QStringLiteral("virtio-rng-pci"));

    VMMachineSpec base = machine;
    if (options.workspaceOverride) base.bundlePath = *options.workspaceOverride;
    const bool safe = machine.diskIOProfile == VMDiskIOProfile::safe;
    disk(writable(base.diskImagePath()) +
         (safe ? QStringLiteral(",cache=writethrough") : QStringLiteral(",cache=writeback")));
    if (machine.guestOS == VMGuestOS::windows) add({QStringLiteral("-rtc"), QStringLiteral("base=localtime")});

    if (given(options.qmpSocketPath))
        add({QStringLiteral("-qmp"), QStringLiteral("unix:") + escapeQEMUOptionValue(*options.qmpSocketPath) +
                                         QStringLiteral(",server=on,wait=off")});

    for (const VMExtraDisk& extra : machine.extraDisks) {
        // An IDE disk can't be read-only: the guest's writes go to a temporary file instead.
        const QString path = base.extraDiskPath(extra);
        disk(extra.readOnly ? file(path) + QStringLiteral(",format=raw,snapshot=on") : writable(path));
    }
    if (given(machine.isoInstallerPath))
        add({QStringLiteral("-drive"), disc(*machine.isoInstallerPath) + QStringLiteral(",if=ide,index=2"),
             QStringLiteral("-boot"), QStringLiteral("order=dc")});
    if (given(machine.cloudInitSeedISOPath))
        arguments << places.add(disc(*machine.cloudInitSeedISOPath), QStringLiteral("ide-cd"));
    for (const VMSharedFolder& folder : machine.sharedFolders) {
        if (!Platform::isThere(folder.hostPath)) continue;
        // Given as part of a file's name, a path would end at a colon.
        arguments << places.add(QStringLiteral("file.driver=vvfat,file.dir=") + escapeQEMUOptionValue(folder.hostPath) +
                                    QStringLiteral(",format=raw,media=disk,snapshot=on"),
                                QStringLiteral("ide-hd"));
        break;
    }

    if (const auto card = MachineNetwork::card(machine)) {
        const QString sharedNetwork = options.sharedNetwork.isEmpty() ? QString() : u',' + options.sharedNetwork;
        add({QStringLiteral("-netdev"), QStringLiteral("user,id=") + networkName + sharedNetwork});
        QString place;
        if (card->isBehindBridge) {
            device(QStringLiteral("pci-bridge,id=card-port,chassis_nr=1,shpc=off")); // which would take the first slot
            place = QStringLiteral(",bus=card-port,addr=0");
        }
        device(QStringLiteral("e1000,netdev=%1,mac=%2").arg(networkName, card->usedMACAddress()) + place);
    } else {
        add({QStringLiteral("-nic"), QStringLiteral("none")});
    }

    if (options.headless) add({QStringLiteral("-nographic")});
    if (!options.headless) {
        // Closing the window would pull the plug unasked. So would Quit and Reset in GTK's menu, and with that menu
        // hidden no key gives the keyboard back.
        add({QStringLiteral("-display"), QStringLiteral("sdl,window-close=off")});
        add({QStringLiteral("-vga"), QStringLiteral("std")});
        // Windows 7 and older have no driver for USB 3. Without its tablet, the guest's window holds the mouse fast.
        device(QStringLiteral("usb-ehci"));
        device(QStringLiteral("usb-tablet"));
    }
    if (options.headless || machine.enableSerialConsole) add({QStringLiteral("-serial"), QStringLiteral("stdio")});
    if (machine.enableAudio) {
        add({QStringLiteral("-audiodev"), options.soundDriver + QStringLiteral(",id=snd0")});
        device(QStringLiteral("intel-hda"));
        device(QStringLiteral("hda-duplex,audiodev=snd0"));
    }
    return arguments;
}

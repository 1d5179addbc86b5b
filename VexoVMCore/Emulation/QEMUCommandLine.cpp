#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <QDir>
#include <algorithm>

std::optional<QString> QEMUEmulationEngine::locateQEMUX86Binary() {
    return VexoBinaryLocator::locate(QStringLiteral("qemu-system-x86_64"),
                                     {QStringLiteral("/opt/homebrew/bin"), QStringLiteral("/usr/local/bin")});
}

std::optional<QEMUEmulationEngine::Firmware> QEMUEmulationEngine::locateOVMFFirmware(const QString& root) {
    static const struct {
        const char *folder, *code, *vars;
    } places[] = {
        {"/opt/homebrew/share/qemu/", "edk2-x86_64-code.fd", "edk2-i386-vars.fd"},
        {"/usr/local/share/qemu/", "edk2-x86_64-code.fd", "edk2-i386-vars.fd"},
        {"/usr/share/qemu/", "edk2-x86_64-code.fd", "edk2-i386-vars.fd"},
        {"/usr/share/OVMF/", "OVMF_CODE_4M.fd", "OVMF_VARS_4M.fd"},
        {"/usr/share/OVMF/", "OVMF_CODE.fd", "OVMF_VARS.fd"},
    };
    for (const auto& place : places) {
        const QString folder = root + QLatin1StringView(place.folder);
        if (!QFile::exists(folder + QLatin1StringView(place.code))) continue;
        Firmware firmware{folder + QLatin1StringView(place.code), {}};
        const QString vars = folder + QLatin1StringView(place.vars);
        if (QFile::exists(vars)) firmware.varsTemplatePath = vars;
        return firmware;
    }
    return {};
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
        if (port == 0) arguments << QStringLiteral("-device") << QStringLiteral("ich9-ahci,id=ahci%1").arg(controller);
        const QString id = QStringLiteral("disk%1").arg(m_further++);
        return arguments << QStringLiteral("-drive") << drive + QStringLiteral(",if=none,id=") + id
                         << QStringLiteral("-device")
                         << QStringLiteral("%1,drive=%2,bus=ahci%3.%4").arg(device, id).arg(controller).arg(port);
    }

private:
    QList<int> m_free{0, 1, 2, 3};
    int m_further = 0;
};

// The one serial console of these machines is the first port, whatever the record's usual command line calls it.
QStringList kernelArguments(Platform::LinuxKernel kernel) {
    kernel.commandLine.replace(QStringLiteral("console=hvc0"), QStringLiteral("console=ttyS0"));
    QStringList arguments{QStringLiteral("-kernel"), kernel.path, QStringLiteral("-append"), kernel.commandLine};
    if (!kernel.initialRAMDisk.isEmpty()) arguments << QStringLiteral("-initrd") << kernel.initialRAMDisk;
    return arguments;
}

} // namespace

QStringList QEMUEmulationEngine::buildArguments(const VMMachineSpec& machine, const CommandLineOptions& options) {
    const bool legacy = machine.bootMode == VMBootMode::legacyBIOS;
    const auto given = [](const std::optional<QString>& text) { return text && !text->isEmpty(); };
    // QEMU would take the start of a relative path for a protocol.
    const auto file = [](const QString& path) {
        return QStringLiteral("file=") + escapeQEMUOptionValue(QFileInfo(path).absoluteFilePath());
    };
    // Without a format, an image could name any file of the host as its contents.
    const auto disc = [&](const QString& path) {
        return file(path) + QStringLiteral(",format=raw,media=cdrom,readonly=on");
    };

    QStringList arguments;
    const auto add = [&](std::initializer_list<QString> more) { arguments << QStringList(more); };
    const auto device = [&](const QString& description) { add({QStringLiteral("-device"), description}); };
    const auto drive = [&](const QString& description) { add({QStringLiteral("-drive"), description}); };

    LegacyDisks legacyDisks(given(machine.isoInstallerPath));
    const auto disk = [&](QString description) {
        description += ",discard=unmap"; // else the guest's trimming succeeds and frees nothing
        legacy ? void(arguments << legacyDisks.add(description, QStringLiteral("ide-hd")))
               : drive(description + QStringLiteral(",if=virtio"));
    };
    const auto onCable = [&](const QString& description, const QString& type) {
        legacy ? void(arguments << legacyDisks.add(description, type)) : drive(description + QStringLiteral(",if=ide"));
    };

    add({QStringLiteral("-name"), QStringLiteral("guest=") + escapeQEMUOptionValue(machine.name)});
    add({QStringLiteral("-machine"), legacy ? QStringLiteral("pc") : QStringLiteral("q35")});
    // QEMU goes on to the next when KVM fails after all.
    if (options.accelerated) add({QStringLiteral("-accel"), QStringLiteral("kvm")});
    add({QStringLiteral("-accel"), QStringLiteral("tcg,thread=multi")});
    add({QStringLiteral("-cpu"), QStringLiteral("max")});
    add({QStringLiteral("-smp"), QString::number(std::clamp<qint64>(machine.cpuCount, 1, mostX86Processors))});
    const qint64 leastMemory = machine.guestOS == VMGuestOS::other && legacy ? 256 : 512;
    add({QStringLiteral("-m"), QString::number(qMax(machine.memoryGB * 1024, leastMemory))});
    device(QStringLiteral("virtio-rng-pci"));

    VMMachineSpec base = machine;
    if (options.workspaceOverride) base.bundlePath = *options.workspaceOverride;
    const bool safe = machine.diskIOProfile == VMDiskIOProfile::safe;
    disk(file(base.diskImagePath()) + QStringLiteral(",format=raw,cache=") +
         (safe ? QStringLiteral("writethrough") : QStringLiteral("writeback")));
    if (machine.guestOS == VMGuestOS::windows) add({QStringLiteral("-rtc"), QStringLiteral("base=localtime")});

    if (machine.bootMode == VMBootMode::efi && options.ovmfCodePath) {
        drive(QStringLiteral("if=pflash,format=raw,readonly=on,") + file(*options.ovmfCodePath));
        if (options.ovmfVarsPath) drive(QStringLiteral("if=pflash,format=raw,") + file(*options.ovmfVarsPath));
    }
    if (const auto kernel = VZConfigurationBuilder::linuxKernel(machine)) arguments << kernelArguments(*kernel);
    if (given(options.qmpSocketPath))
        add({QStringLiteral("-qmp"), QStringLiteral("unix:") + escapeQEMUOptionValue(*options.qmpSocketPath) +
                                         QStringLiteral(",server=on,wait=off")});

    for (const VMExtraDisk& extra : machine.extraDisks) {
        // An IDE disk can't be read-only: the guest's writes go to a temporary file instead.
        const QString access = !extra.readOnly ? QStringLiteral(",readonly=off")
                               : legacy        ? QStringLiteral(",snapshot=on")
                                               : QStringLiteral(",readonly=on");
        disk(file(base.extraDiskPath(extra)) + QStringLiteral(",format=raw") + access);
    }
    if (given(machine.isoInstallerPath))
        add({QStringLiteral("-drive"), disc(*machine.isoInstallerPath) + QStringLiteral(",if=ide,index=2"),
             QStringLiteral("-boot"), QStringLiteral("order=dc")});
    // A cloud image may have no driver for a disc drive, or none yet when it looks for its seed.
    if (const QString seed = machine.cloudInitSeedISOPath.value_or(QString());
        !legacy && QFileInfo(seed).fileName() == CloudInitSeedBuilder::fileName)
        drive(file(seed) + ",format=raw,readonly=on,if=virtio");
    else if (!seed.isEmpty())
        onCable(disc(seed), QStringLiteral("ide-cd"));
    for (const VMSharedFolder& folder : machine.sharedFolders) {
        if (!QFile::exists(folder.hostPath)) continue;
        onCable(QStringLiteral("file=fat:ro:") + escapeQEMUOptionValue(folder.hostPath) +
                    QStringLiteral(",format=raw,media=disk,snapshot=on"),
                QStringLiteral("ide-hd"));
        break;
    }

    if (const auto card = MachineNetwork::card(machine)) {
        const QString sharedNetwork = options.sharedNetwork.isEmpty() ? QString() : u',' + options.sharedNetwork;
        add({QStringLiteral("-netdev"), QStringLiteral("user,id=") + networkName + sharedNetwork});
        device(QStringLiteral("%1,netdev=%2,mac=%3")
                   .arg(legacy ? "e1000" : "virtio-net-pci", networkName, card->usedMACAddress()));
    } else {
        add({QStringLiteral("-nic"), QStringLiteral("none")});
    }

    if (options.headless) add({QStringLiteral("-nographic")});
    if (!options.headless) {
        // Closing the window would pull the plug unasked. So would Quit and Reset in GTK's menu, and with that menu
        // hidden no key gives the keyboard back.
        add({QStringLiteral("-display"), QStringLiteral("sdl,window-close=off")});
        add({QStringLiteral("-vga"), legacy ? QStringLiteral("std") : QStringLiteral("virtio")});
        device(QStringLiteral("qemu-xhci"));
        device(QStringLiteral("usb-tablet"));
    }
    if (options.headless || machine.enableSerialConsole) add({QStringLiteral("-serial"), QStringLiteral("stdio")});
    if (machine.enableAudio) {
        add({QStringLiteral("-audiodev"), options.soundDriver + QStringLiteral(",id=snd0")});
        device(QStringLiteral("intel-hda"));
        device(QStringLiteral("hda-duplex,audiodev=snd0"));
    }
    // Disks in the network are plugged in once QEMU runs. Their slots lie behind those that QEMU hands out, so that no
    // other disk changes its place and the firmware tries them last.
    for (qsizetype i = 0; !legacy && i < VZConfigurationBuilder::networkDisks(machine).size(); ++i)
        device(Platform::MachineArguments::remoteSlotDevice(i) +
               QString(",multifunction=on,addr=%1.%2").arg(0x18 + i / 8, 0, 16).arg(i % 8));
    return arguments;
}

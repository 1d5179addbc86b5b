/*
 * Builds the inspector's cards for processor, memory, display, devices, firmware, disks and direct
 * Linux boot. Rows bind to fields of the machine's record through shown.field(), and most ask
 * shown.isLocked() with the same field, so a row is closed exactly when its setting can't be
 * changed. What the host can do and what the machine is able to do decide which rows appear and
 * how far their ranges go. Where a record holds a value that a picker doesn't offer, the row adds
 * a choice for it or shows the nearest one, without writing to the record.
 */
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVMCore/Machines/VMHostFit.h"

using namespace UI;
using namespace VexoGlassTokens;

// ------------------------------------------------------------------------------------------------ compute and display
// A record from elsewhere may ask for more processors than the guest gets here.
static View processorRow(const InspectedMachine& shown) {
    const auto& host = *shown.studio.hostCapabilities;
    // The upper end depends on the machine as well as on the host. The record isn't cut down to
    // it: with a limit of 8 and 12 in the record, the stepper's range ends at 8 and the notice
    // says that it starts with at most 8.
    const qint64 most = VMHostFit::maxCPUCount(shown.machine, host);
    const auto excess = [&] {
        return Text(
                   vexoText("It starts with at most {0} cores here.", "Burada en fazla {0} çekirdekle başlar.", {most}))
            .font(11)
            .foreground(warning);
    };
    // The lock is put on the whole group, so the stepper and its notice are greyed together.
    return Group({VexoStepperRow("vCPU Cores", shown.field(&VMMachineSpec::cpuCount), {host.minAllowedCPUCount, most}),
                  when(shown.machine.cpuCount > most, excess)})
        .disabled(shown.isLocked(&VMMachineSpec::cpuCount));
}

static View memoryRow(const InspectedMachine& shown) {
    // Two different limits. The first is the host's recommended maximum and ends the stepper's
    // range; the second is what this machine gets here and is used for the notice. A record with
    // 32 GB where 16 are given shows the notice with 16; a record with 16 shows none.
    const qint64 most = shown.studio.hostCapabilities->recommendedMaxMemoryGB(),
                 here = VMHostFit::memoryGB(shown.machine, *shown.studio.hostCapabilities);
    const auto excess = [&] {
        return Text(vexoText("It starts with at most {0} GB here.", "Burada en fazla {0} GB ile başlar.", {here}))
            .font(11)
            .foreground(warning);
    };
    return Group({VexoStepperRow("RAM", shown.field(&VMMachineSpec::memoryGB), {1, most}, " GB").accessible({}, "GB"),
                  when(shown.machine.memoryGB > here, excess)})
        .disabled(shown.isLocked(&VMMachineSpec::memoryGB));
}

// One picker stands for two fields of the record, width and height, joined into a QSize.
static View resolutionRow(const InspectedMachine& shown) {
    // QSize holds ints, so the record's numbers are converted here, and the presets' below in the
    // same way. Otherwise the search for the current size couldn't compare them.
    const QSize size(int(shown.machine.displayWidth), int(shown.machine.displayHeight));
    // Holds the presets, plus the current size in front if no preset matches it. A display of 1500
    // × 900 that isn't a preset gets the entry "1500 × 900", so the picker has something to mark
    // as chosen.
    QList<Choice<QSize>> choices;
    for (const auto& preset : VMDisplayPreset::allPresets())
        choices.append({QSize(int(preset.width), int(preset.height)), preset.label});
    // A display that was fitted to its window has a size of its own.
    if (std::ranges::find(choices, size, &Choice<QSize>::value) == choices.end())
        choices.prepend({size, QString("%1 × %2").arg(size.width()).arg(size.height())});
    // Both sides are written in one step, so the record never holds the width of one choice with
    // the height of another.
    const auto write = [](VMMachineSpec& machine, QSize chosen) {
        machine.displayWidth = chosen.width();
        machine.displayHeight = chosen.height();
    };
    // The lock is asked for the width only and stands for the height too. If the two ever lock
    // differently, this has to change.
    return VexoPickerRow(vexoText("Display Resolution", "Ekran Çözünürlüğü"), shown.derived(size, write), choices)
        .disabled(shown.isLocked(&VMMachineSpec::displayWidth));
}

// On a screen without HiDPI the switch can still be set, with a note under it: the setting belongs
// to the machine, which may be shown on another screen later.
static View retinaRow(const InspectedMachine& shown) {
    return VexoSwitchRow(vexoText("Retina 2× HiDPI Scaling", "Retina 2× HiDPI Ölçekleme"),
                         shown.field(&VMMachineSpec::retinaHiDPI),
                         shown.studio.desktop.isHiDPI()
                             ? QString()
                             : vexoText("Takes effect on a HiDPI screen only.", "Yalnızca HiDPI ekranda etkilidir."))
        .disabled(shown.isLocked(&VMMachineSpec::retinaHiDPI));
}

// Resolution and Retina are left out for a machine without a console window. The headless switch
// asks for no lock, so it stays open while the rows above are locked.
View computeDisplayCard(const InspectedMachine& shown) {
    return VexoTitledCard({vexoText("CPU, Memory & Display", "CPU, Bellek & Ekran"), "cpu.fill"},
                          {processorRow(shown), memoryRow(shown),
                           when(shown.abilities().consoleWindow,
                                [&] {
                                    return Group({resolutionRow(shown), retinaRow(shown)});
                                }),
                           VexoSwitchRow(vexoText("Headless Server Mode by Default", "Varsayılan Headless Sunucu Modu"),
                                         shown.field(&VMMachineSpec::headlessByDefault))});
}

// ------------------------------------------------------------------------------------------------ devices and firmware
static View deviceSwitches(const InspectedMachine& shown) {
    const VMGuestOS guestOS = shown.machine.guestOS;
    // The one member pointer serves the binding and the lock, so a row can't be bound to one field
    // and locked by another. A row that isn't shown is never built.
    const auto row = [&](bool isShown, bool VMMachineSpec::*field, const QString& en, const QString& tr) {
        return when(isShown, [&] {
            return VexoSwitchRow(vexoText(en, tr), shown.field(field)).disabled(shown.isLocked(field));
        });
    };
    // Audio and the serial console are there for every guest. USB needs the hot-plug ability, the
    // clipboard any guest but macOS, and nested virtualization a Linux guest without legacy BIOS.
    // That last row gets a second disabled() outside its own lock, for a host that can't nest this
    // architecture.
    return Group(
        {row(true, &VMMachineSpec::enableAudio, "VirtIO Audio (Host Speaker & Mic)",
             "VirtIO Ses (Hoparlör & Mikrofon)"),
         row(true, &VMMachineSpec::enableSerialConsole, "Interactive VirtIO Serial Console (TTY)",
             "Etkileşimli VirtIO Seri Konsol (TTY)"),
         row(shown.abilities().hotPlug, &VMMachineSpec::enableUSBController,
             "XHCI USB Controller (Runtime ISO Hot-Plug)", "XHCI USB Denetleyici (Çalışırken ISO Tak)"),
         row(guestOS != VMGuestOS::macOS, &VMMachineSpec::enableClipboardSync, "Spice Bidirectional Clipboard",
             "Spice Çift Yönlü Pano"),
         row(guestOS == VMGuestOS::linux && !shown.machine.hasLegacyBIOS(), &VMMachineSpec::enableNestedVirtualization,
             "Nested Virtualization (KVM inside Linux)", "Nested Virtualization (Linux içi KVM)")
             .disabled(!VMHostFit::canNest(shown.machine.architecture, *shown.studio.hostCapabilities))});
}

static View firmwareRow(const InspectedMachine& shown) {
    // A copy of the binding, not const: the lines below may change its value, which alters the
    // choice that is marked and leaves the record as it is until the user picks something.
    auto mode = shown.field(&VMMachineSpec::bootMode);
    QList<Choice<VMBootMode>> choices;
    for (const auto known : {VMBootMode::efi, VMBootMode::legacyBIOS})
        choices.append({known, vexoText(facts(known).labelEN, facts(known).labelTR)});
    // studioBIOS gets an entry only if the record already has it, so it can be kept but not chosen
    // anew. Any other mode except legacyBIOS is shown as EFI: a machine set to directLinuxKernel,
    // for example, has the EFI entry marked.
    if (mode.value == VMBootMode::studioBIOS)
        choices.prepend({mode.value, "BIOS"});
    else if (mode.value != VMBootMode::legacyBIOS)
        mode.value = VMBootMode::efi;
    return VexoPickerRow<VMBootMode>(vexoText("x86_64 Firmware", "x86_64 Önyükleyici"), mode, choices)
        .disabled(shown.isLocked(&VMMachineSpec::bootMode));
}

// Offers two controllers, virtioBlock and the one that suits the kind of machine.
static View storageControllerRow(const InspectedMachine& shown) {
    const auto choice = [](VMStorageBusType bus) {
        return Choice<VMStorageBusType>{bus, vexoText(facts(bus).labelEN, facts(bus).labelTR)};
    };
    auto bus = shown.field(&VMMachineSpec::storageBus);
    // The second choice beside VirtIO: SATA for a PC, NVMe for the others.
    const VMStorageBusType inbox = shown.isPC() ? VMStorageBusType::sata : VMStorageBusType::nvme;
    // The picker has just two entries, so any other bus is shown as virtioBlock. A PC whose record
    // says nvme is such a case: its second entry is SATA. As with the firmware, only the copied
    // binding changes.
    if (bus.value != inbox) bus.value = VMStorageBusType::virtioBlock;
    // Shown by the machine's hibernate ability and not by the bus marked in the picker.
    const auto noHibernation = [] {
        return VexoCaption(vexoText("With NVMe a VM can't be hibernated.", "NVMe ile VM hazırda bekletilemez."));
    };
    // Only for Windows on a PC, and whichever bus is chosen, so that it can be read before the
    // switch to VirtIO.
    const auto driversFirst = [] {
        return VexoCaption(vexoText("VirtIO is faster, but Windows starts from it only once it has the drivers "
                                    "(virtio-win ISO).",
                                    "VirtIO daha hızlıdır, ama Windows ondan ancak sürücüleri kuruluysa başlar "
                                    "(virtio-win ISO)."));
    };
    return Group({VexoPickerRow<VMStorageBusType>(vexoText("Storage Controller", "Disk Denetleyici"), bus,
                                                  {choice(VMStorageBusType::virtioBlock), choice(inbox)}),
                  when(!shown.abilities().hibernate, noHibernation),
                  when(shown.isPC() && shown.machine.guestOS == VMGuestOS::windows, driversFirst)})
        .disabled(shown.isLocked(&VMMachineSpec::storageBus));
}

// The choices run from the strictest syncing to the loosest, as their labels say.
static View diskProfileRow(const InspectedMachine& shown) {
    return VexoPickerRow<VMDiskIOProfile>(
               vexoText("Disk I/O Profile", "Disk I/O Profili"), shown.field(&VMMachineSpec::diskIOProfile),
               {{VMDiskIOProfile::safe, vexoText("Safe (Crash-Safe Full Sync)", "Güvenli (Tam Disk Senkronu)")},
                {VMDiskIOProfile::balanced, vexoText("Balanced (Host Cache + Fsync)", "Dengeli (Önbellek + Fsync)")},
                {VMDiskIOProfile::turbo, vexoText("Turbo (Max IOPS / Ephemeral)", "Turbo (Maksimum IOPS)")}})
        .disabled(shown.isLocked(&VMMachineSpec::diskIOProfile));
}

// Enrolment isn't a field of the record: the studio keeps the ids of the enrolled machines, and
// the buttons send requests to it. That's why the row is closed by isHardwareLocked() and not by a
// field's lock.
static View secureBootRow(const InspectedMachine& shown) {
    const bool enrolled = shown.studio.secureBootEnabledVMIDs.contains(shown.machine.id);
    // Offered only once the machine is enrolled. The Enroll button beside it stays in both states.
    const auto disable = [&] {
        return VexoButton(vexoText("Disable", "Kapat"), {}, shown.request(&VMStudioViewModel::disableSecureBoot));
    };
    return VexoLabelledRow("UEFI Secure Boot",
                           Group({enrolled ? VexoBadge("ENROLLED", success) : VexoBadge("OFF", textSecondary),
                                  VexoButton(vexoText("Enroll MS + UEFI CA", "MS + UEFI CA Yükle"), {},
                                             shown.request(&VMStudioViewModel::enrollDefaultSecureBoot)),
                                  when(enrolled, disable)}),
                           enrolled && shown.machine.bootMode == VMBootMode::directLinuxKernel
                               ? vexoText("A kernel that is booted directly isn't checked.",
                                          "Doğrudan başlatılan çekirdek denetlenmez.")
                               : QString())
        .disabled(shown.isHardwareLocked()); // the guest has the firmware's variables in its memory
}

View hypervisorHardwareCard(const InspectedMachine& shown) {
    // BIOS comes in two forms here, and hasLegacyBIOS() alone isn't enough for Secure Boot, which
    // is a UEFI feature. So studioBIOS is tested as well.
    const bool hasBIOS = shown.machine.hasLegacyBIOS() || shown.machine.bootMode == VMBootMode::studioBIOS;
    const bool hasSecureBoot = !hasBIOS && shown.studio.hostCapabilities->supportsSecureBoot;
    // Only a PC has a choice of firmware. The storage row asks hasLegacyBIOS() and not hasBIOS, so
    // a machine with studioBIOS still gets it.
    return VexoTitledCard({vexoText("Hypervisor & Hardware", "Hypervisor & Donanım"), "bolt.shield.fill"},
                          {deviceSwitches(shown), Divider(borderSubtle),
                           when(shown.isPC(), [&] { return firmwareRow(shown); }),
                           when(!shown.machine.hasLegacyBIOS(), [&] { return storageControllerRow(shown); }),
                           diskProfileRow(shown), when(hasSecureBoot, [&] { return secureBootRow(shown); })});
}

// ------------------------------------------------------------------------------------------------ direct boot
static View bootFileRow(const QString& label, const QString& path, const QString& choose, Action action) {
    // Label and button keep their own size and the path takes what is left. A long path is cut in
    // the middle, so both its start and the file's name can be seen.
    return Row(8, {VexoCaption(label).monospaced().fixedSize(),
                   Text(path).font(11).monospaced().lineLimit(1).truncation(Qt::ElideMiddle).fillWidth(Leading),
                   VexoButton(choose, {}, std::move(action)).fixedSize()});
}

static View directBootRows(const InspectedMachine& shown) {
    const VMMachineSpec& machine = shown.machine;
    // The texts after value_or() are only shown while nothing is selected; they never reach the
    // record. Both buttons send the same request, and its last argument tells the files apart:
    // false for the kernel, true for the initrd.
    return Group({bootFileRow("Kernel:", machine.linuxKernelPath.value_or("(vmlinuz not selected)"),
                              vexoText("Select vmlinuz…", "vmlinuz Seç…"),
                              shown.request(&VMStudioViewModel::pickLinuxKernelFile, false)),
                  bootFileRow("Initrd:", machine.linuxInitrdPath.value_or("(optional initrd.img)"),
                              vexoText("Select initrd…", "initrd Seç…"),
                              shown.request(&VMStudioViewModel::pickLinuxKernelFile, true)),
                  TextField("console=hvc0 root=/dev/vda1 rw", shown.field(&VMMachineSpec::linuxKernelCmdline),
                            {.name = vexoText("Kernel command line", "Çekirdek komut satırı")})
                      .font(11.5)
                      .monospaced()
                      .key(keyText(machine.id))}); // what is typed on goes to no other machine
}

View linuxBootloaderCard(const InspectedMachine& shown) {
    const QString title = vexoText("Bootloader Mode", "Önyükleyici Modu");
    // Decides what the first segment means. It stands for legacyBIOS while the record says so, and
    // for efi in any other mode; from directLinuxKernel, the way back is therefore to UEFI.
    const bool isLegacy = shown.machine.bootMode == VMBootMode::legacyBIOS;
    const View mode =
        Segments<VMBootMode>(title, shown.field(&VMMachineSpec::bootMode),
                             {{isLegacy ? VMBootMode::legacyBIOS : VMBootMode::efi, isLegacy ? "BIOS" : "UEFI"},
                              {VMBootMode::directLinuxKernel, "Direct Linux Kernel"}})
            .disabled(shown.isLocked(&VMMachineSpec::bootMode));
    // Its saved memory doesn't come back beside a kernel that QEMU refuses.
    const auto files = [&] { return directBootRows(shown).disabled(shown.isHardwareLocked()); };
    // The mode switch sits in the card's title row, so it can be reached while the card is empty.
    // The file rows appear in direct mode only.
    return VexoTitledCard({.title = title, .symbol = "power.circle.fill", .trailing = mode.width(280)},
                          {when(shown.machine.bootMode == VMBootMode::directLinuxKernel, files)});
}

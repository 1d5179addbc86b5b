/*
 * Offers the disk controller, the disk's I/O profile and the size of the virtual display, and
 * writes each choice straight into the form. Cards for the two disk settings share one helper that
 * compares a published field with a value and assigns it on a click. Guest, architecture and
 * firmware are read from the form at each build and decide which choices appear, so a change made
 * in an earlier step alters these sections without a call between them.
 */
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

// Field and value share the type T, so a value of another enum doesn't compile. The handler keeps
// a reference to the field, which must belong to something that outlives the view, as the form
// does.
template<class T> static View choiceOf(Published<T>& field, T value, const WizardChoice& choice) {
    return choiceCard(choice, *field == value, [&field, value] { field = value; });
}

// Two cards: VirtIO for any guest that gets this row, and beside it a bus that Windows can use
// without extra drivers. The guest changes just the wording of the first card; the architecture
// decides which bus the second one stands for.
static View controllerRow(VMCreationFormState& form) {
    const bool isWindows = *form.guestOS == VMGuestOS::windows;
    const View virtio =
        choiceOf(form.storageBus, VMStorageBusType::virtioBlock,
                 {"externaldrive.connected.to.line.below",
                  vexoText("VirtIO Block (Recommended for Linux)", "VirtIO Block (Linux İçin Önerilen)"),
                  isWindows ? vexoText("Faster, but Setup needs its drivers (virtio-win ISO)",
                                       "Daha hızlı, ama kurulum sürücülerini ister (virtio-win ISO)")
                            : vexoText("Most reliable & fast on Linux", "Linux'ta en kararlı ve hızlı seçenek")});
    // An x86_64QEMU machine is offered SATA and any other architecture NVMe. A card is lit on an
    // exact match with storageBus, so nvme held by the form lights neither card while the
    // architecture is x86_64QEMU.
    const View inbox =
        *form.architecture == VMArchitecture::x86_64QEMU
            ? choiceOf(form.storageBus, VMStorageBusType::sata,
                       {"internaldrive.fill", vexoText("SATA (Windows Inbox)", "SATA (Windows Yerleşik)"),
                        vexoText("Windows knows this disk and its network card without drivers",
                                 "Windows bu diski ve ağ kartını ek sürücü olmadan tanır")})
            : choiceOf(form.storageBus, VMStorageBusType::nvme,
                       {"bolt.horizontal.fill",
                        vexoText("NVMe Express 1.1b (Windows Inbox)", "NVMe Express 1.1b (Windows Yerleşik)"),
                        vexoText("Windows 11 ARM64 inbox driver (no driver ISO needed)",
                                 "Windows 11 ARM64 yerleşik sürücüsü (ek sürücü gerekmez)")});
    return VexoCardGrid({virtio, inbox}, 240, 10);
}

// Shown for every guest, unlike the controller, because the profile concerns how the host writes
// the disk and not which drivers the guest has.
static View ioProfileRow(VMCreationFormState& form) {
    return VexoCardGrid(
        {choiceOf(form.diskIOProfile, VMDiskIOProfile::safe,
                  {"checkmark.shield.fill", vexoText("Safe Sync", "Güvenli"),
                   vexoText("Full barrier flush every write", "Her yazmada tam disk senkronu"),
                   colorFromHex(0x7CC5FF, 1)}),
         choiceOf(form.diskIOProfile, VMDiskIOProfile::balanced,
                  {"gauge.with.needle.fill", vexoText("Balanced", "Dengeli"),
                   vexoText("Host page cache + safe fsync (Recommended)", "Önbellek + güvenli fsync (Önerilen)"),
                   success}),
         choiceOf(form.diskIOProfile, VMDiskIOProfile::turbo,
                  {"flame.fill", vexoText("Turbo IOPS", "Turbo"),
                   vexoText("Maximum speed for disposable / CI VMs", "Geçici / CI VM'ler için maksimum hız"),
                   warning})},
        150, 10);
}

View storageTuningSection(VMCreationFormState& form) {
    return Component([&form] {
        // macOS guests and machines with a legacy BIOS get no choice of controller. The section
        // itself stays, with the I/O profiles alone.
        const bool choosesController = *form.guestOS != VMGuestOS::macOS && !form.hardware().hasLegacyBIOS();
        return wizardSection({.title = vexoText("Storage Controller & Disk I/O", "Depolama Denetleyicisi ve Disk I/O")},
                             {when(choosesController, [&] { return controllerRow(form); }), ioProfileRow(form)});
    });
}

// Looked up by the preset's id, with the preset's own label for an id that isn't in the table:
// "fhd" reads "Full HD", and a newly added preset still has a name. The table is static, so it is
// built once and not for each tile.
static QString shortPresetLabel(const VMDisplayPreset& preset) {
    static const QHash<QString, QString> labels{{"hd1610", "Compact"},  {"wxga", "WXGA+"},  {"fhd", "Full HD"},
                                                {"wuxga", "16:10 Pro"}, {"qhd", "2K QHD"},  {"wqxga", "Retina 16:10"},
                                                {"mbp14", "3K"},        {"uhd4k", "4K UHD"}};
    return labels.value(preset.id, preset.label);
}

View displaySection(VMCreationFormState& form) {
    return Component([&form] {
        if (form.hardware().hasLegacyBIOS()) return View(); // its guest chooses a size itself
        // The id is copied into the handler because the preset is just a reference here. It is
        // also the key in the grid, so ids must be unique.
        const auto tile = [&form](const VMDisplayPreset& preset) {
            return choiceTile(Text(QStringLiteral("%1×%2").arg(preset.width).arg(preset.height)).monospaced(),
                              Text(shortPresetLabel(preset)), *form.displayPresetID == preset.id,
                              [&form, id = preset.id] { form.displayPresetID = id; });
        };
        return wizardCard(
            {.title = vexoText("Virtual Display & Retina", "Sanal Ekran ve Retina"),
             .symbol = "display",
             .trailing = Toggle(vexoText("Retina 2× HiDPI", {}), form.retinaHiDPI).with(ControlSize::Small)},
            Grid({.count = 4}, each(VMDisplayPreset::allPresets(), &VMDisplayPreset::id, tile)));
    });
}

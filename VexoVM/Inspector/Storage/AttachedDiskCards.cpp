/*
 * Builds the cards for a machine's extra data disks, its boot and seed ISOs, and its NBD network
 * disks. Each card reads the machine out of `shown` and sends its changes through the studio to
 * the disk or image controller, so nothing here edits the machine itself. The two disk cards share
 * one row layout and take new entries from a form that their caller owns. They capture that form
 * by reference, so it has to outlive the views. Click handlers carry the machine's id and look
 * nothing up in `shown` later.
 */
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include <QFileInfo>

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Shared by the data disks and the NBD disks, which differ in symbol, detail text and remove
// action. The detail is cut in the middle, so a long file name keeps its extension and a long URL
// its export name.
View attachedDiskRow(const QString& symbol, const QString& name, const QString& detail, bool readOnly, Action remove) {
    return VexoWell(Row(8, {Symbol(symbol).foreground(VMVisualStyle::accent()),
                            Text(name).font(TextStyle::Callout, QFont::DemiBold).lineLimit(1).priority(1),
                            VexoCaption(detail).monospaced().lineLimit(1).truncation(Qt::ElideMiddle),
                            when(readOnly, [] { return VexoBadge("RO", textSecondary).fixedSize(); }), Spacer(),
                            VexoSymbolButton("trash", vexoText("Remove '{0}'", "'{0}' diskini kaldır", {name}), danger,
                                             std::move(remove))}));
}

View discName(const QString& text) {
    return Text(text).font(11.5).monospaced().lineLimit(1).truncation(Qt::ElideMiddle);
}

// Hot-plugging takes the place of the other buttons: while that action is available, neither mount
// nor Eject is shown, even with an ISO attached. Otherwise mount is there, joined by Eject once an
// installer path is set.
View bootDiscButtons(const InspectedMachine& shown) {
    if (const auto hotPlug = shown.action(VMMachineAction::hotPlugISO); hotPlug.isAvailable())
        return VexoPrimaryButton(hotPlug.title(), "bolt.circle.fill", hotPlug);
    // Availability is not tested here, unlike for hot-plug: this is the fallback, and the row
    // would be left without a button.
    const auto mount = shown.action(VMMachineAction::mountISO);
    return Group({VexoButton(mount.title(), {}, mount), when(shown.machine.isoInstallerPath.has_value(), [&] {
                      return VexoButton(vexoText("Eject", "Çıkar"), {}, shown.request(&VMStudioViewModel::ejectISO));
                  })});
}

// Gives an empty view without a seed ISO, so the card can list this row unconditionally.
View seedDiscRow(const InspectedMachine& shown) {
    const auto& path = shown.machine.cloudInitSeedISOPath;
    if (!path) return {};
    // Runs on a click, after this function has returned, so it copies the id and refers to the
    // studio, not to the parameter `shown`.
    const auto detach = [&studio = shown.studio, id = shown.machine.id] {
        studio.request(studio.images().detachCloudInitISO(id));
    };
    return VexoSpread(Group({Symbol("wand.and.stars").foreground(success),
                             discName("Provisioning Seed ISO: " + QFileInfo(*path).fileName())}),
                      VexoButton(vexoText("Detach", "Ayır"), {}, detach));
}

} // namespace

View secondaryDisksCard(const InspectedMachine& shown, VMStorageFormState& form) {
    return Component([shown, &form] {
        VMStudioViewModel& studio = shown.studio;
        const QUuid id = shown.machine.id;
        const QString count = QString::number(shown.machine.extraDisks.size());
        // An NVMe primary disk still gives a heading of "Secondary VirtIO Data Disks (2)"; other
        // bus names pass through unchanged. `primary` must be declared first, as `bus` is computed
        // from it.
        const QString primary = shown.machine.diskBusName(), bus = primary == "NVMe" ? "VirtIO" : primary;
        const auto row = [&studio, id](const VMExtraDisk& disk) {
            return attachedDiskRow("externaldrive.fill", disk.name,
                                   QString::number(disk.sizeGB) + " GB · " + disk.filename, disk.readOnly,
                                   [&studio, id, diskID = disk.id] {
                                       studio.request(studio.disks().promptRemoveSecondaryDisk(diskID, id));
                                   });
        };
        // Reads the form when clicked, not when the card is built, so it sends the name and size
        // as they stand at that moment.
        const auto add = [&studio, id, &form] {
            studio.request(studio.disks().addSecondaryDisk(id, *form.newDiskName, *form.newDiskSizeGB));
        };
        return VexoTitledCard(
            {vexoText("Secondary {0} Data Disks ({1})", "İkincil {0} Veri Diskleri ({1})", {bus, count}),
             "externaldrive.fill.badge.plus"},
            {Row(8,
                 {TextField("Data Disk", form.newDiskName).frame({.maxWidth = 240}),
                  Text(QString("%1 GB").arg(*form.newDiskSizeGB))
                      .font(12.5, QFont::DemiBold)
                      .monospacedDigits()
                      .width(56, Trailing),
                  Stepper(vexoText("Disk size", "Disk boyutu"), form.newDiskSizeGB, {4, 1024, 8}).accessible({}, "GB"),
                  VexoPrimaryButton(vexoText("Add Disk", "Disk Ekle"), "plus.circle.fill", add).fixedSize()}),
             when(!shown.machine.extraDisks.isEmpty(),
                  [&] { return LazyColumn(11, Leading, shown.machine.extraDisks, &VMExtraDisk::id, row); })});
    });
}

View isoMediaCard(const InspectedMachine& shown) {
    const auto& path = shown.machine.isoInstallerPath;
    const View name = path ? discName(QFileInfo(*path).fileName())
                           : discName(vexoText("No boot ISO attached", "Bağlı boot ISO yok")).foreground(textSecondary);
    // The studio keeps the set of machines whose installer is gone; the disk is not probed while
    // drawing. The path is tested first because the badge below puts `*path` into its tooltip.
    const bool isMissing = path && shown.studio.missingInstallerVMIDs.contains(shown.machine.id);
    const auto missing = [&] {
        return VexoBadge(vexoText("NOT FOUND", "BULUNAMADI"), warning).tooltip(*path).fixedSize();
    };
    return VexoTitledCard(
        {vexoText("ISO Media, Runtime Hot-Plug & Provisioning Seed ISO",
                  "ISO Medyası, Çalışırken Tak-Çıkar & Kurulum Tohum ISO"),
         "opticaldisc.fill"},
        {VexoSpread(Group({name, when(isMissing, missing)}), bootDiscButtons(shown)), seedDiscRow(shown)});
}

// Same build as the data disk card, but the rows show the URL where that one shows size and file
// name. Removal calls `removeNBDDisk` directly, where a data disk goes through
// `promptRemoveSecondaryDisk`.
View networkDisksCard(const InspectedMachine& shown, VMStorageFormState& form) {
    return Component([shown, &form] {
        VMStudioViewModel& studio = shown.studio;
        const QUuid id = shown.machine.id;
        const auto row = [&studio, id](const VMNetworkBlockDisk& disk) {
            return attachedDiskRow(
                "server.rack", disk.name, disk.nbdURL, disk.readOnly,
                [&studio, id, diskID = disk.id] { studio.request(studio.disks().removeNBDDisk(diskID, id)); });
        };
        // Name, URL and the RO flag are read together on the click, so a change to one of them
        // needs no new handler.
        const auto add = [&studio, id, &form] {
            studio.request(studio.disks().addNBDDisk(id, *form.newNBDName, *form.newNBDURL, *form.newNBDReadOnly));
        };
        return VexoTitledCard(
            {vexoText("Remote NBD Network Disks (`nbd://`)", "Uzak NBD Ağ Diskleri (`nbd://`)"), "server.rack"},
            {Row(8, {TextField("Name", form.newNBDName).width(120),
                     TextField("nbd://host:10809/export", form.newNBDURL).font(12.5).monospaced(),
                     Toggle("RO", form.newNBDReadOnly).with(ToggleStyle::CheckBox).fixedSize(),
                     VexoPrimaryButton(vexoText("Attach", "Bağla"), "plus", add).fixedSize()}),
             when(!shown.machine.nbdDisks.isEmpty(),
                  [&] { return LazyColumn(11, Leading, shown.machine.nbdDisks, &VMNetworkBlockDisk::id, row); })});
    });
}

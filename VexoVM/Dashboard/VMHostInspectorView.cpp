/*
 * Builds the host page from three cards: a table of capabilities, the connected USB devices, and
 * the network interfaces that a machine can be bridged to. Each card is a Component whose builder
 * reads the view model's state, so a count in a title and the rows below it come from the same
 * list. The builders and button actions hold the view model by reference, so it has to outlive the
 * page. Two cards have a button that asks the view model to refresh, while the third offers a
 * command to copy if there is one.
 */
#include "VexoVM/Dashboard/VMHostInspectorView.h"
#include "Platform/UI/TextScale.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoVM/Dashboard/HostCapabilityRows.h"
#include "VexoVM/Look/VMAccelerationNotice.h"
#include "VexoVM/Look/VMActionButton.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Network/MachineNetwork.h"

using namespace UI;
using namespace VexoGlassTokens;

// The mark depends on the order of the tests: a row that is ok gets the check mark even if
// canBeMended is set as well. The warning triangle is left for rows that are not ok but can be
// mended, and the grey minus for those that can't.
static View capabilityRow(const HostCapabilityRow& row) {
    const View mark = row.ok            ? Symbol("checkmark.circle.fill").foreground(success)
                      : row.canBeMended ? Symbol("exclamationmark.triangle.fill").foreground(warning)
                                        : Symbol("minus.circle").foreground(textSecondary);
    const View label = Text(row.label).weight(QFont::Medium).foreground(textSecondary);
    // The values stand in a column of their own beside the labels, wherever the card ends.
    return Row(12, Top,
               {Row(8, {mark, label}).font(12.5).width(310 * textScale(), Leading),
                SelectableText(row.value).font(12, QFont::DemiBold).monospaced().fillWidth(Leading)});
}

// The label serves as the key of its row, so hostCapabilityRows() must give every row a label of
// its own.
static View hostCapabilitiesCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const auto& gateway = viewModel.gateway();
        // The port is passed on only while the local gateway listens. Otherwise
        // hostCapabilityRows() gets nullopt, so it never sees the port of a gateway that is not
        // listening.
        const auto port = *gateway.isLocalGatewayListening ? std::optional(gateway.port()) : std::nullopt;
        return VexoTitledCard(
            {.title = vexoText("Hypervisor & Capabilities", "Hypervisor & Yetenekler"),
             .symbol = "cpu.fill",
             .trailing = VexoButton(vexoText("Refresh", "Yenile"), "arrow.clockwise",
                                    [&viewModel] { viewModel.refreshHostCapabilities(); })},
            {VMAccelerationNotice(viewModel),
             each(hostCapabilityRows(*viewModel.hostCapabilities, port), &HostCapabilityRow::label, capabilityRow)});
    });
}

static View usbDeviceRow(VMStudioViewModel& viewModel, const HostUSBDeviceInfo& device) {
    const bool isMounted = device.mountedVolumePath.has_value();
    // The machine is looked up only for a mounted device, so this one optional carries both
    // conditions for the button below. It is empty if nothing is mounted or if no machine is
    // selected.
    const auto machine = isMounted ? viewModel.selectedMachine() : std::nullopt;
    // A vendor ID of 0 counts as unknown, and the detail then ends after the category.
    const QString detail = device.vendorName + " · " + device.categoryLabel() +
                           (device.vendorID != 0 ? " · VID:PID " + device.vidPidHex() : QString());
    const View words = Row(
        10, {isMounted ? Symbol("externaldrive.fill").foreground(success)
                       : Symbol("cable.connector").foreground(VMVisualStyle::accent()),
             Column(2, Leading, {Text(device.name).font(12.5, QFont::DemiBold), VexoCaption(detail).monospaced()})});
    // The button is given as a lambda because it dereferences machine, which must not happen while
    // the optional is empty. Its action keeps copies of the device and the machine's id, since
    // this function's locals are gone by the time of the click. The drive therefore goes to the
    // machine named on the button, even if the selection has changed in the meantime.
    return VexoWell(VexoSpread(words, when(machine.has_value(), [&] {
                                   return VexoPrimaryButton(
                                       vexoText("Hot-Mount in '{0}'", "'{0}' İçine Bağla", {machine->name}),
                                       "bolt.circle.fill", [&viewModel, device, id = machine->id] {
                                           viewModel.request(viewModel.shareUSBVolumeLive(device, id));
                                       });
                               })));
}

static View usbDevicesCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const auto& devices = *viewModel.connectedUSBDevices;
        return VexoTitledCard(
            {.title =
                 vexoText("Connected Physical USB Devices & External Drives ({0})",
                          "Bağlı Fiziksel USB Aygıtları & Harici Diskler ({0})", {QString::number(devices.size())}),
             .symbol = "cable.connector",
             .trailing = VexoButton(vexoText("Scan USB", "USB Tara"), "arrow.clockwise",
                                    [&viewModel] { viewModel.refreshConnectedUSBDevices(); })},
            devices.isEmpty()
                ? VexoCaption(vexoText("No external USB devices or removable drives detected on the USB bus.",
                                       "USB veri yolunda harici cihaz veya çıkarılabilir disk tespit edilmedi."))
                : each(devices, &HostUSBDeviceInfo::id,
                       [&](const HostUSBDeviceInfo& device) { return usbDeviceRow(viewModel, device); }));
    });
}

// Stands in for the list when there are no interfaces. The command may be empty here, so
// MachineNetwork::howToAllowBridges() has to accept an empty string.
static View howToBridge(const QString& command) {
    return VexoCaption(
        vexoText("A machine can join the network itself through a bridge of this computer. Make one, such as br0, in "
                 "the desktop's network settings, and let QEMU use it: the file /etc/qemu/bridge.conf needs the line "
                 "“allow br0”.",
                 "Bir makine, bu bilgisayarın bir köprüsü üzerinden ağa doğrudan katılabilir. Masaüstünün ağ "
                 "ayarlarında br0 gibi bir köprü oluşturun ve QEMU'ya izin verin: /etc/qemu/bridge.conf dosyasında "
                 "“allow br0” satırı bulunmalı.") +
        u' ' + MachineNetwork::howToAllowBridges(command));
}

static View bridgedInterfacesCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const auto& interfaces = viewModel.hostCapabilities->bridgedInterfaces;
        // The command and the list are independent. The copy button shows whenever the command
        // isn't empty, even beside a filled list, whereas the instructions show only when the list
        // is empty.
        const QString& command = viewModel.hostCapabilities->allowBridges;
        return VexoTitledCard(
            {.title = vexoText("Bridged Network Interfaces ({0})", "Köprülenebilir Ağ Arayüzleri ({0})",
                               {QString::number(interfaces.size())}),
             .symbol = "network",
             .trailing = when(!command.isEmpty(), [&] { return copyCommandButton(viewModel, command); })},
            interfaces.isEmpty()
                ? howToBridge(command)
                : each(interfaces, &BridgedInterfaceInfo::id, [](const BridgedInterfaceInfo& interface) {
                      return Row(
                          8, {Text(interface.id).font(12, QFont::Bold).monospaced().foreground(VMVisualStyle::accent()),
                              Text(interface.localizedDisplayName).font(12.5)});
                  }));
    });
}

View VMHostInspectorView(VMStudioViewModel& viewModel) {
    return VexoPage({hostCapabilitiesCard(viewModel), usbDevicesCard(viewModel), bridgedInterfacesCard(viewModel)});
}

/*
 * Lays out a machine's network page: the adapter, the Tor card, the link conditioner and the
 * shared folders, below the banner for locked hardware. The rows show the VMMachineSpec they are
 * given and write its fields through machineField bindings, while actions such as opening the
 * gateway or adding a folder go through the studio. The lock is worked out once from the runtime
 * status and handed down to the adapter card. The studio's abilities decide whether the folder
 * card speaks of live shares.
 */
#include "VexoVM/Network/VMNetworkSharesTabView.h"
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoVM/Look/Bindings.h"
#include "VexoVM/Look/VMFolderAsDiskCaption.h"
#include "VexoVM/Look/VMHardwareLockedBanner.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Network/VMTorGatewayCardView.h"
#include "VexoVMCore/Machines/VMGuestRecipe.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

View networkModeRow(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    QList<Choice<VMNetworkMode>> modes;
    // Choices come from the enum's cases and their facts, so a new mode appears here without a
    // change to this row.
    for (const VMNetworkMode mode : Platform::allCases<VMNetworkMode>())
        modes.append({mode, vexoText(facts(mode).labelEN, facts(mode).labelTR)});
    return VexoPickerRow(vexoText("Network Mode", "Ağ Modu"),
                         machineField(studio, machine, &VMMachineSpec::networkMode), modes);
}

// Offers the host's bridged interfaces by id, with the readable name beside it. If the host has
// none, the result is an empty view and not a picker without choices.
View hostInterfaceRow(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    QList<Choice<std::optional<QString>>> interfaces;
    for (const BridgedInterfaceInfo& info : studio.hostCapabilities->bridgedInterfaces)
        interfaces.append({info.id, info.id + " — " + info.localizedDisplayName});
    if (interfaces.isEmpty()) return {};
    auto chosen = machineField(studio, machine, &VMMachineSpec::bridgedInterfaceID);
    // Only this local copy of the binding changes. The picker shows the first interface, but the
    // machine's bridgedInterfaceID stays unset until a choice is written through the binding.
    if (!chosen.value) chosen.value = interfaces.first().value;
    return VexoPickerRow(vexoText("Host Interface", "Fiziksel Arayüz"), chosen, interfaces);
}

// The lock reaches only the MAC button; the SSH user stays editable while the network mode is
// locked.
View identityRow(VMStudioViewModel& studio, const VMMachineSpec& machine, bool isLocked) {
    // The lambda owns a copy of the binding, so it can still write after this function has
    // returned. The address is generated on each click, not when the row is built.
    const auto regenerate = [mac = machineField(studio, machine, &VMMachineSpec::macAddress)] {
        mac.set(VMMachineSpec::generateLocalMACAddress());
    };
    const View mac = Row(8, {VexoCode("MAC: " + machine.macAddress),
                             VexoButton(vexoText("Regenerate MAC", "Yeni MAC"), {}, regenerate).disabled(isLocked)});
    const View user =
        Row(8, {VexoCaption("SSH User:"),
                TextField("ubuntu", machineField(studio, machine, &VMMachineSpec::sshUsername), {.name = "SSH User"})
                    .font(11.5)
                    .monospaced()
                    .width(110)});
    return VexoSpread(mac, user);
}

// Shown by adapterCard only while the gateway listens. The click keeps the machine's id, not a
// reference to the spec, which may be gone by then.
View gatewayRow(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    return VexoWell(
        VexoSpread(Row(8, {Symbol("globe").foreground(success),
                           VexoCode(studio.gateway().address(machine)).foreground(VMVisualStyle::accent())}),
                   VexoButton(vexoText("Open in Browser", "Tarayıcıda Aç"), {}, [&studio, id = machine.id] {
                       studio.request(studio.gateway().openLocalGatewayOrGuide(id));
                   })));
}

View adapterCard(VMStudioViewModel& studio, const VMMachineSpec& machine, bool isLocked) {
    // The spec is copied because the Component's function may run after the caller's reference has
    // ended. The gateway's listening flag is read inside, so each run sees its current value.
    return Component([&studio, machine, isLocked] {
        return VexoTitledCard(
            {.title = vexoText("Network Adapter & Zero-Root Web Domain", "Ağ Adaptörü & Köksüz Yerel Web Alan Adı"),
             .symbol = "network"},
            {networkModeRow(studio, machine).disabled(isLocked),
             when(machine.networkMode == VMNetworkMode::bridged,
                  [&] { return hostInterfaceRow(studio, machine).disabled(isLocked); }),
             identityRow(studio, machine, isLocked),
             when(*studio.gateway().isLocalGatewayListening, [&] { return gatewayRow(studio, machine); })});
    });
}

// The binding's value marks the selected card and its setter stores a click. The click lambda
// copies binding and profile, as it outlives this call.
View conditionCell(const Binding<VMNetworkConditionProfile>& chosen, VMNetworkConditionProfile profile) {
    const VMNetworkConditionFacts& link = facts(profile);
    const bool isChosen = profile == chosen.value;
    return VexoSelectableCard(
        {.selected = isChosen, .padding = 9}, [=] { chosen.set(profile); },
        Column(2, Leading,
               {Text(vexoText(link.labelEN, link.labelTR)).font(11.5, QFont::DemiBold),
                Text(link.shortBadge)
                    .font(9.5)
                    .monospaced()
                    .foreground(isChosen ? VMVisualStyle::accent() : textSecondary)})
            .lineLimit(1)
            .shrinking(0.85));
}

View conditionCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    using Profile = VMNetworkConditionProfile;
    // One binding feeds the badge and the cells, so the badge and the selected card agree. A
    // profile other than unlimited gives the badge the warning colour.
    const auto chosen = machineField(studio, machine, &VMMachineSpec::networkConditionProfile);
    return VexoTitledCard(
        {.title = vexoText("Zero-Root Network Conditioner (Bandwidth & Latency Simulator)",
                           "Köksüz Ağ Koşullandırıcı (Hız & Gecikme Simülatörü)"),
         .symbol = "speedometer",
         .subtitle = vexoText("Throttle forwarded VM TCP traffic in real time (3G / 4G / Edge / Satellite) with zero "
                              "root privileges or socket drops.",
                              "Yönlendirilen VM TCP trafiğini canlı olarak (3G / 4G / Edge / Uydu) root yetkisi "
                              "gerekmeden ve bağlantıyı koparmadan simüle edin."),
         .trailing = VexoBadge(facts(chosen.value).shortBadge, chosen.value == Profile::unlimited ? success : warning)},
        {Grid({.count = 3}, each(Platform::allCases<Profile>(), std::identity(),
                                 [&](Profile profile) { return conditionCell(chosen, profile); }))});
}

// The name is passed in because it is worked out over the whole list of folders, not from this one
// alone. The folder's id serves as key, so a row's identity doesn't depend on its position.
View sharedFolderRow(VMStudioViewModel& studio, const QUuid& id, const VMSharedFolder& folder, const QString& name) {
    return VexoWell(Row(10,
                        {
                            Symbol("folder.fill").foreground(VMVisualStyle::accent()),
                            Column(1, Leading,
                                   {Text(name).font(TextStyle::Callout, QFont::DemiBold),
                                    VexoCode(folder.hostPath).foreground(textSecondary)})
                                .fillWidth(Leading),
                            VexoSymbolButton("trash", vexoText("Stop Sharing", "Paylaşımı Kaldır"),
                                             [=, &studio] { studio.removeSharedFolder(folder.id, id); }),
                        }))
        .key(keyText(folder.id));
}

// The mount command appears only where shares are live; otherwise the caption about folders as
// disks takes its place.
View mountHint(bool isLive) {
    if (isLive)
        return VexoCode("Linux mount: " + mountSharedFoldersCommand())
            .font(TextStyle::Caption2)
            .foreground(textSecondary);
    return VMFolderAsDiskCaption();
}

View sharedFoldersCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    const bool isLive = studio.abilities(machine).liveShares;
    const QStringList names = namesInGuest(machine.sharedFolders);
    Views rows;
    // Names and folders are paired by index, so namesInGuest must keep the folders' order and
    // return no more names than there are folders.
    for (qsizetype i = 0; i < names.size(); ++i)
        rows.push_back(sharedFolderRow(studio, machine.id, machine.sharedFolders[i], names[i]));
    const View add = VexoButton(vexoText("Add Folder…", "Klasör Ekle…"), "folder.badge.plus",
                                [&studio, id = machine.id] { studio.request(studio.addSharedFolder(id)); });
    return VexoTitledCard({.title = isLive ? vexoText("VirtioFS Shared Folders (`VexoShare`)",
                                                      "VirtioFS Paylaşımlı Klasörler (`VexoShare`)")
                                           : vexoText("Shared Folders", "Paylaşımlı Klasörler"),
                           .symbol = "folder.badge.gearshape",
                           .trailing = Group({when(isLive, [] { return VexoBadge("LIVE HOT-SYNC", success); }), add})},
                          {Group(rows), mountHint(isLive)});
}

} // namespace

// The lock is asked for the networkMode field, and that one answer also governs the host interface
// and the MAC button.
View VMNetworkSharesTabView(VMStudioViewModel& studio, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    return VexoPage({VMHardwareLockedBanner(studio, machine, status),
                     adapterCard(studio, machine, isLocked(status, &VMMachineSpec::networkMode)),
                     VMTorGatewayCardView(studio, machine), conditionCard(studio, machine),
                     sharedFoldersCard(studio, machine)});
}

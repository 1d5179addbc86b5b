// How the guest is connected: its network, the ports that lead into it, and the folders that it sees.
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVM/Look/VMFolderAsDiskCaption.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Network/MachineNetwork.h"

using namespace UI;
using namespace VexoGlassTokens;

// The title comes from facts(mode), so a card here names a mode with the same words as other code
// that asks facts(). A click goes through the form's selectNetworkMode instead of writing
// networkMode directly. The handler keeps a reference to the wizard, which therefore has to
// outlive the view.
static View networkModeCard(VMCreationWizard& wizard, VMNetworkMode mode, const QString& symbol, const QColor& tint,
                            const QString& subtitle) {
    return choiceCard({symbol, vexoText(facts(mode).labelEN, facts(mode).labelTR), subtitle, tint},
                      *wizard.form.networkMode == mode, [&wizard, mode] { wizard.form.selectNetworkMode(mode); });
}

// Three outcomes, tested in order: a notice for a legacy BIOS, a notice when the host has nothing
// to bridge to, and otherwise the picker. Both notices leave networkMode as it is, so the bridged
// card stays lit while the text explains that Shared NAT will be used.
static View bridgedInterfaceRow(VMCreationWizard& wizard) {
    // This test comes first because the host's interfaces don't matter to such a machine: it gets
    // Shared NAT even if there are some to choose from.
    if (wizard.form.hardware().hasLegacyBIOS())
        return VexoNotice(vexoText("A machine with a legacy BIOS can't be bridged — this one will use Shared NAT.",
                                   "Eski BIOS'lu makineler köprülenemez — bu makine Paylaşımlı NAT kullanır."),
                          warning);
    // The id is what gets stored, the text is what gets read. Adding the id to the text tells
    // apart two interfaces with the same display name: "Ethernet" with the id br0 is listed as
    // "Ethernet (br0)".
    QList<Choice<QString>> interfaces;
    for (const auto& interface : wizard.host().bridgedInterfaces)
        interfaces.append({interface.id, interface.localizedDisplayName + " (" + interface.id + ")"});
    // A picker without entries would leave the user stuck, so the empty list becomes a notice that
    // ends with how to allow a bridge, worded for the host's allowBridges.
    if (interfaces.isEmpty())
        return VexoNotice(vexoText("No active physical bridged interface detected right now — VexoVM will fall back to "
                                   "Shared NAT until a bridge is allowed in /etc/qemu/bridge.conf.",
                                   "Şu an fiziksel köprülenebilir ağ arayüzü tespit edilmedi — /etc/qemu/bridge.conf "
                                   "içinde bir köprüye izin verilene kadar Paylaşımlı NAT kullanılır.") +
                              u' ' + MachineNetwork::howToAllowBridges(wizard.host().allowBridges),
                          warning);
    return VexoWell(VexoPickerRow(vexoText("Physical LAN Interface", "Fiziksel LAN Arayüzü"),
                                  wizard.form.bridgedInterfaceID, interfaces));
}

// networkMode is read while the component is built, both by the cards and by the condition below
// them. Choosing another mode therefore moves the highlight and shows or drops the interface row
// in the same rebuild.
View networkModeSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const View modes = VexoCardGrid({networkModeCard(wizard, VMNetworkMode::nat, "network", VMVisualStyle::accent(),
                                                         vexoText("Instant internet + localhost port forwards",
                                                                  "Anında internet + localhost port yönlendirme")),
                                         networkModeCard(wizard, VMNetworkMode::bridged, "wifi.router.fill", success,
                                                         vexoText("Direct router IP on your local network",
                                                                  "Yerel ağda doğrudan router IP adresi")),
                                         networkModeCard(wizard, VMNetworkMode::isolated, "lock.shield.fill", warning,
                                                         vexoText("Zero external network — air-gapped sandbox",
                                                                  "Dış ağa tamamen kapalı izole ortam"))},
                                        150, 10);
        return wizardSection({.title = vexoText("Networking Mode", "Ağ Modu")},
                             {modes, when(*wizard.form.networkMode == VMNetworkMode::bridged,
                                          [&] { return bridgedInterfaceRow(wizard); })});
    });
}

// Looks the preset up by label, because an offered preset may carry another host port than the
// usual one. If a preset is usually at 2222 but is offered at 2223, this gives 2222. The label
// must be one of those in quickPresets(), since the iterator that is found is dereferenced at
// once.
static quint16 usualPort(const VMPortForwardRule::Preset& preset) {
    const auto& usual = VMPortForwardRule::quickPresets();
    return std::ranges::find(usual, preset.label, &VMPortForwardRule::Preset::label)->host;
}

// The form remembers chosen presets by label and not by port, so a selection still holds when the
// host port on offer changes.
static View portPresetTile(VMCreationFormState& form, const VMPortForwardRule::Preset& preset) {
    const bool selected = form.selectedPortPresets->contains(preset.label);
    // Host port first, guest port second: "2223 → 22" means that port 2223 of this computer leads
    // to port 22 of the guest.
    const View ports = Text(QStringLiteral("%1 → %2").arg(preset.host).arg(preset.guest)).monospaced();
    // The warning colour marks a port that had to move away from its usual number. The label is
    // copied into the handler, as the preset is just a reference into the caller's list, which may
    // be gone by the time of a click.
    return choiceTile(Row(5, {VexoDot(selected ? success : faded(Qt::white, 0.2), 6), Text(preset.label)}),
                      preset.host == usualPort(preset) ? ports : ports.foreground(warning), selected,
                      [&form, label = preset.label] { form.togglePortPreset(label); });
}

// Names the usual ports that were passed over, not their replacements. With one preset offered at
// 2223 instead of 2222 and another at its usual 8080, the list is "2222". If no preset has moved,
// the result is an empty view.
static View takenPortsNote(const QList<VMPortForwardRule::Preset>& offered) {
    QStringList taken;
    for (const auto& preset : offered)
        if (preset.host != usualPort(preset)) taken += QString::number(usualPort(preset));
    if (taken.isEmpty()) return {};
    const QString list = taken.join(", ");
    return Text(vexoText("Taken by other machines: {0}. The next free port is offered instead.",
                         "Başka makinelerde dolu: {0}. Yerine sıradaki boş port önerilir.", {list}))
        .font(11)
        .foreground(warning);
}

// A component of its own inside the port card, so that typing a name needn't rebuild the grid of
// ports around it.
static View sshUserRow(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        const QString label = vexoText("Default SSH Username", "Varsayılan SSH Kullanıcısı");
        // The guest's default user name is the field's placeholder, not its value: sshUser stays
        // as typed. The red text is whatever refusedUser() returns; the row doesn't judge the name
        // itself.
        return Row(
            12,
            {Label(label, "person.badge.key.fill").font(11.5, QFont::DemiBold).foreground(textSecondary),
             TextField(facts(*form.guestOS).defaultSSHUsername, form.sshUser, {.name = label}).frame({.maxWidth = 180}),
             Text(wizard.refusedUser()).font(11).foreground(danger)});
    });
}

// The badge counts the chosen labels, while the grid shows what is on offer. Grid and note both
// ask offeredPorts() within one build, so a tile in the warning colour has its usual port named in
// the note. Labels serve as the keys of the tiles and must be unique.
View portForwardsAndSSHSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        const QString count = QString::number(form.selectedPortPresets->size());
        const auto tile = [&](const VMPortForwardRule::Preset& preset) { return portPresetTile(form, preset); };
        return wizardCard(
            {.title = vexoText("Quick TCP Port Forwards", "Hızlı TCP Port Yönlendirmeleri"),
             .symbol = "arrow.left.arrow.right.circle.fill",
             .trailing = VexoBadge(vexoText("{0} active", "{0} seçili", {count}), VMVisualStyle::accent())},
            {Grid({.count = 4}, each(form.offeredPorts(), &VMPortForwardRule::Preset::label, tile)),
             takenPortsNote(form.offeredPorts()), sshUserRow(wizard)});
    });
}

// The name is passed in because it is worked out from the whole list of folders and can't be told
// from this one alone.
static View sharedFolderRow(VMCreationWizard& wizard, const VMSharedFolder& folder, const QString& name) {
    auto& form = wizard.form;
    const View words = Column(
        1, Leading,
        {Text(name).font(11.5, QFont::Bold), Text(folder.hostPath).font(10).monospaced().foreground(textSecondary)});
    // Both handlers copy the folder's id, since the folder is a reference into the form's list,
    // which these very clicks change. The key ties the row to its folder and not to its position,
    // so removing the first folder doesn't make the second take over its row.
    return VexoWell(Row(8, {Symbol("folder.fill").foreground(VMVisualStyle::accent()),
                            words.lineLimit(1).truncation(Qt::ElideMiddle).fillWidth(Leading),
                            when(wizard.abilities().liveShares,
                                 [&] {
                                     // The button shows the present state, not what a click will
                                     // do: "RO" means the folder is read-only now. It is left out
                                     // where shares aren't live.
                                     return VexoTintedButton(
                                                folder.readOnly ? "RO" : "R/W", {}, folder.readOnly ? warning : success,
                                                [&form, id = folder.id] { form.toggleSharedFolderReadOnly(id); })
                                         .fixedSize();
                                 }),
                            VexoSymbolButton("trash", vexoText("Stop Sharing", "Paylaşımı Kaldır"), textSecondary,
                                             [&form, id = folder.id] { form.removeSharedFolder(id); })}))
        .key(keyText(folder.id));
}

// namesInGuest gets all folders at once and answers in their order. The loop pairs names and
// folders by index, so both lists must stay equally long.
View sharedFoldersSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const auto& folders = *wizard.form.sharedFolders;
        const QStringList names = namesInGuest(folders);
        Views rows;
        for (qsizetype i = 0; i < names.size(); ++i) rows.push_back(sharedFolderRow(wizard, folders[i], names[i]));
        const View promise = when(folders.isEmpty(), [] {
            return VexoCaption(vexoText(
                "Share any folder of this computer directly into the guest at near-native speed (mount tag: "
                "VexoShare).",
                "Bu bilgisayardaki herhangi bir klasörü misafir sisteme neredeyse yerel hızda bağlayın (bağlantı "
                "etiketi: VexoShare)."));
        });
        // With live shares, the promise is shown just until the first folder is added. Without
        // them, the caption about folders as disks stays, whether or not there are folders.
        const View list =
            Column(6, Leading, {wizard.abilities().liveShares ? promise : VMFolderAsDiskCaption(), Group(rows)});
        return wizardCard({.title = wizard.abilities().liveShares
                                        ? vexoText("VirtioFS Shared Folders", "VirtioFS Paylaşılan Klasörler")
                                        : vexoText("Shared Folders", "Paylaşımlı Klasörler"),
                           .symbol = "folder.badge.person.crop",
                           .trailing = VexoButton(vexoText("Add Folder…", "Klasör Ekle…"), "plus",
                                                  [&wizard] { return wizard.pickSharedFolder(); })},
                          list);
    });
}

#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/VMActionButton.h"

using namespace UI;
using namespace VexoGlassTokens;

// Nothing for a machine that the action doesn't suit.
static View wayIn(const InspectedMachine& shown, VMMachineAction::Kind kind, const QString& help = {},
                  const QString& title = {}) {
    const VMMachineAction action = shown.action(kind);
    return when(action.isAvailable(), [&] { return VMActionButton(action, title).tooltip(help); });
}

static View addressGroup(const InspectedMachine& shown) {
    if (!shown.status.guestIPAddress) return {};
    const auto link = [&](VMMachineAction::Kind kind, const QString& help = {}) { // short, without its symbol
        const VMMachineAction action = shown.action(kind);
        return when(action.isAvailable(), [&] { return VexoButton(action.title(), {}, action).tooltip(help); });
    };
    return Row(
        6,
        {Symbol("network").foreground(success), VexoCode(*shown.status.guestIPAddress).bold(),
         link(VMMachineAction::openSSH), link(VMMachineAction::openSFTP),
         link(VMMachineAction::openVSCode, vexoText("Open VM in VS Code Remote-SSH", "VM'i VS Code Remote-SSH ile aç")),
         link(VMMachineAction::openCursor, vexoText("Open VM in Cursor Remote-SSH", "VM'i Cursor Remote-SSH ile aç"))});
}

static View remoteDesktopButton(const InspectedMachine& shown) {
    return wayIn(shown, VMMachineAction::openRemoteDesktop,
                 vexoText("Generate .rdp (with host folder & clipboard sharing) and launch a remote-desktop client",
                          "Ana makine klasörü & pano paylaşımlı .rdp üretip uzak masaüstü istemcisiyle bağlan"),
                 vexoText("Open RDP", "RDP Bağlan"));
}

static View torButton(VMStudioViewModel& studio, const QUuid& id) {
    const VMTorGatewayStatus& tor = *studio.tor().torGatewayStatus;
    QString title = tor.isRunning ? "Tor ●" : "Tor IP";
    if (tor.verifiedExitIP) // which, beside a machine's own address, would pass for that machine's
        title += ' ' + (studio.tor().isRouted(id) ? *tor.verifiedExitIP : vexoText("not routed", "yönlendirilmedi"));
    const auto open = [&studio] {
        studio.selectedInspectorTab = VMInspectorTab::networkAndShares;
        if (!studio.tor().torGatewayStatus->isRunning) studio.request(studio.tor().startTorGateway());
    };
    return VexoButton(title, "network.badge.shield.half.filled", open)
        .tooltip(vexoText("Open Tor Privacy Gateway & route this VM through Tor IP",
                          "Tor Gizlilik Ağ Geçidini aç ve bu VM'i Tor IP'sine yönlendir"));
}

static View guestToolsGroup(const InspectedMachine& shown) {
    const VMGuestOS system = shown.machine.guestOS;
    if (system != VMGuestOS::macOS && system != VMGuestOS::linux && system != VMGuestOS::windows) return {};
    const bool connected = shown.studio.guests().connectedGuestToolsVMIDs.contains(shown.machine.id);
    // A machine at rest takes files too, in a shared folder.
    const VMMachineAction sendFiles = shown.action(VMMachineAction::sendFiles),
                          install = shown.action(VMMachineAction::installGuestTools);
    return Group(
        {VexoButton(connected ? "VexoTools ●" : "VexoTools", connected ? "checkmark.seal.fill" : install.symbol(),
                    install)
             .tooltip(vexoText(
                 "Install Universal VexoTools (Windows / macOS / Linux Desktop Drag & Drop + Clipboard Sync)",
                 "Evrensel VexoTools Kur (Windows / macOS / Linux Masaüstü Sürükle-Bırak + Pano Senkronizasyonu)")),
         VMActionButton(sendFiles, vexoText("Send Files…", "Dosya Gönder…"))
             .tooltip(vexoText("Send files or folders from the host straight into VM",
                               "Ana makineden VM içine dosya veya klasör gönder")),
         torButton(shown.studio, shown.machine.id)});
}

static View diskUsageLine(const InspectedMachine& shown) {
    const VMMachineSpec& machine = shown.machine;
    QString text = QString("Disk: %1 / %2 GB")
                       .arg(VexoByteFormatter::format(shown.studio.cachedPrimaryDiskBytes.value(machine.id)))
                       .arg(machine.diskSizeGB);
    if (machine.autoExpandDisk) text += QString(" · Auto → %1 GB").arg(machine.maxAutoExpandDiskGB);
    return VexoCaption(text).monospaced().lineLimit(1);
}

View connectionsRow(const InspectedMachine& shown) {
    // A function for each way into the guest; it gives nothing for a machine that it doesn't suit.
    return Component([shown] {
        const Views ways{addressGroup(shown), remoteDesktopButton(shown), guestToolsGroup(shown),
                         wayIn(shown, VMMachineAction::connectADB)};
        // They wrap: a sideways scroll would hide buttons from a mouse with only one wheel. Without any, the tabs below
        // keep their place.
        return VexoSpread(Flow(7, 6, ways), diskUsageLine(shown)).frame({.minHeight = 28});
    });
}

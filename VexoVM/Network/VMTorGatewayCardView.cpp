/*
 * Builds the card that runs the shared Tor gateway and routes one machine through it. The card
 * reads the gateway's status, the machine's routing state and its gateway address, and picks its
 * notices from them. Buttons become studio requests through torRequest, while the switches and
 * pickers write through bindings. Gateway state belongs to all machines, whereas routing, start at
 * boot and preferred country belong to the machine shown, so the two kinds of notice are kept
 * apart.
 */
#include "VexoVM/Network/VMTorGatewayCardView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVM/Look/Bindings.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Network/VMTorBridgesView.h"

using namespace UI;
using namespace VexoGlassTokens;
using VMVisualStyle::torPurple;

namespace {

// Turns a VMStudioTor member function and its arguments into an action for a button. Nothing
// starts until the action runs. The arguments are copied into it and only the studio is held by
// reference, so it must outlive the button. Args is deduced from both the function and the values,
// so their types have to match exactly: a QUuid parameter needs a QUuid.
template<class... Args>
Action torRequest(VMStudioViewModel& studio, Operation (VMStudioTor::*operation)(Args...), Args... args) {
    return [=, &studio] { studio.request((studio.tor().*operation)(args...)); };
}

// The order matters: a stopped gateway reads OFF even if an exit address is still recorded. A
// running one shows its progress until an exit address is verified, so at 45 it reads
// BOOTSTRAPPING 45%, and even 100 isn't shown as connected by itself.
View torStatusPill(const VMTorGatewayStatus& tor) {
    if (!tor.isRunning) return VexoBadge(vexoText("OFF", "KAPALI"), textSecondary);
    if (tor.verifiedExitIP) return VexoBadge("● TOR " + *tor.verifiedExitIP, success);
    return VexoBadge(QString("BOOTSTRAPPING %1%").arg(tor.bootstrapPercent), torPurple());
}

View torIsolationBadge() {
    return VexoBadge(vexoText("ISOLATED CIRCUITS", "İZOLASYON AKTİF"), torPurple())
        .tooltip(vexoText("IsolateSOCKSAuth + IsolateDestAddr: each VM login and destination uses an isolated Tor "
                          "circuit. Name lookups and the proxy settings of Windows and GNOME carry no login.",
                          "IsolateSOCKSAuth + IsolateDestAddr: her VM oturumu ve hedef sunucu için ayrı izole Tor "
                          "devresi kullanılır. Ad sorguları ile Windows ve GNOME vekil ayarları oturum taşımaz."));
}

// Wording, symbol and colour follow isRunning, but both forms of the button call the same toggle.
// The status is passed in, so title and pill are built from the same one.
VexoTitle torCardTitle(VMStudioViewModel& studio, const VMTorGatewayStatus& tor) {
    const View toggle = VexoPrimaryButton(tor.isRunning ? vexoText("Stop Tor Gateway", "Tor'u Durdur")
                                                        : vexoText("Start Tor Gateway", "Tor Ağ Geçidini Aç"),
                                          tor.isRunning ? "stop.fill" : "play.fill",
                                          torRequest(studio, &VMStudioTor::toggleTorGateway));
    return {.title = vexoText("Tor Privacy Gateway (Route VM Through Tor IP)",
                              "Tor Gizlilik Ağ Geçidi (VM'i Tor IP'sine Yönlendir)"),
            .symbol = "network.badge.shield.half.filled",
            .color = tor.isRunning ? torPurple() : VMVisualStyle::accent(),
            .trailing = Group({torStatusPill(tor), torIsolationBadge(), toggle})};
}

// The gateway address fills {0} and the machine's name {1}. The caller has to have an address, so
// a machine without one gets a notice instead of this text.
View torDescription(const VMMachineSpec& machine, const QString& gateway) {
    return VexoCaption(vexoText(
        "Runs an isolated zero-sudo Tor gateway on this computer's VM bridge ({0}) with per-VM stream isolation "
        "(`IsolateSOCKSAuth`) and routes '{1}' system-wide through Tor (Linux: redsocks + iptables TCP & Tor DNS with "
        "local SSH/VexoTools preserved · Windows/macOS: live system proxy).",
        "Bu bilgisayarın VM köprüsünde ({0}) VM başına devre izolasyonu (`IsolateSOCKSAuth`) ile sudo gerekmeden Tor "
        "ağ geçidi çalıştırır ve '{1}' trafiğini sistem genelinde Tor IP'sine yönlendirir (Linux: redsocks + iptables "
        "TCP & Tor DNS, yerel SSH/VexoTools kopmadan · Windows/macOS: canlı sistem vekili).",
        {gateway, machine.name}));
}

// Tells how this one machine stands, which the gateway's status can't. A recorded problem comes
// before the state, in the danger colour only if routing failed. Then routed, pending and cutOff
// have their own words. What remains is a machine not known to be routed: it gets no notice while
// the gateway is off.
View torRoutingNotice(const TorRouting& routing, const QString& name, const VMTorGatewayStatus& tor) {
    using enum TorRouting::State;
    if (!routing.problem.isEmpty()) return VexoNotice(routing.problem, routing.state == failed ? danger : warning);
    if (routing.state == routed)
        return VexoNotice(vexoText("'{0}' is routed through Tor.", "'{0}' Tor'a yönlendirildi.", {name}), success);
    if (routing.state == pending)
        return VexoNotice(vexoText("'{0}' is not confirmed to be behind Tor yet. Waiting for the guest and for Tor…",
                                   "'{0}' için Tor henüz doğrulanmadı. Misafir ve Tor bekleniyor…", {name}),
                          warning);
    if (routing.state == cutOff)
        return VexoNotice(vexoText("Tor isn't connected: the Tor rules of '{0}' block its TCP and DNS traffic.",
                                   "Tor bağlı değil: '{0}' içindeki Tor kuralları TCP ve DNS trafiğini engelliyor.",
                                   {name}),
                          warning);
    if (!tor.isRunning) return {};
    // Else the gateway's exit address would pass for this machine's.
    return VexoNotice(vexoText("The gateway runs, but '{0}' is not known to be routed through it.",
                               "Ağ geçidi çalışıyor, ancak '{0}' makinesinin ondan geçtiği bilinmiyor.", {name}),
                      textSecondary);
}

// Warns when the shared exit differs from the country this machine wants. There is nothing to warn
// of if the gateway is off, no country is wanted, or both codes are equal. With de wanted and no
// exit country set, it says that the exit is in any country, not in DE.
View torCountryNotice(const QString& wanted, const VMTorGatewayStatus& tor) {
    if (!tor.isRunning || wanted.isEmpty() || wanted == tor.exitCountry) return {};
    const QString own = wanted.toUpper(), used = tor.exitCountry.isEmpty()
                                                     ? vexoText("any country", "herhangi bir ülke")
                                                     : tor.exitCountry.toUpper();
    // The arguments are the used country, then the wanted one. The Turkish sentence names them the
    // other way round, so {1} comes before {0} there.
    return VexoNotice(vexoText("All machines share one gateway. Its exit is now in {0}, not in {1}.",
                               "Tüm makineler tek ağ geçidini paylaşır. Çıkışı şu an {1} değil, {0}.", {used, own}),
                      warning);
}

// `anyCountry` names the choice without a code.
View torCountryPicker(const QString& label, const Binding<QString>& code, const QString& anyCountry = {}) {
    QList<Choice<QString>> choices;
    for (const VMTorExitCountry& country : VMTorExitCountry::presets())
        choices.append({country.code, vexoText(country.labelEN, country.labelTR)});
    // Renames the first choice, so presets() has to begin with the entry without a code and must
    // not be empty. Only this list is changed, which leaves the global picker with the preset's
    // own title.
    if (!anyCountry.isEmpty()) choices.first().title = anyCountry;
    return Row(8, {VexoCaption(label), PopUp(label, code, choices)}).fixedSize();
}

// These settings are stored in the machine's spec, unlike the global exit country and the kill
// switch below them. Its country picker calls the choice without a code Global Default.
View torMachineSettings(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    const View onBoot = Toggle(vexoText("Auto-Route '{0}' Through Tor on Boot",
                                        "'{0}' Açılışta Otomatik Tor'a Bağlansın", {machine.name}),
                               machineField(studio, machine, &VMMachineSpec::autoRouteThroughTorOnBoot))
                            .font(TextStyle::Caption, QFont::DemiBold);
    const View country = torCountryPicker(vexoText("VM Exit Country", "VM Çıkış Ülkesi"),
                                          machineField(studio, machine, &VMMachineSpec::torPreferredExitCountry),
                                          vexoText("Global Default", "Genel Varsayılan"));
    // Shown only if routing at boot is on and the machine has a gateway address. Without either,
    // there is no automatic routing whose delay needs explaining.
    const auto gap = [] {
        return VexoCaption(
            vexoText("The rules are applied over SSH: until a booting guest answers, it goes out directly.",
                     "Kurallar SSH ile uygulanır: açılan bir misafir yanıt verene dek doğrudan çıkar."));
    };
    // Depends on the guest system alone, so the note is there before the machine is routed and not
    // only afterwards.
    const auto containers = [] {
        return VexoCaption(vexoText("Containers inside a routed guest have no network.",
                                    "Yönlendirilen bir misafirin içindeki konteynerlerin ağı olmaz."));
    };
    return VexoWell(Column(6, Leading,
                           {VexoSpread(onBoot, country),
                            when(machine.autoRouteThroughTorOnBoot && VMStudioTor::guestGatewayIP(machine), gap),
                            when(TorGuestCommands::isRoutedByRules(machine.guestOS), containers)}),
                    {.color = torPurple()})
        .with(ControlSize::Small);
}

// Holds the settings shared by all machines. The guest system is needed only to decide whether the
// kill switch is shown.
View torGatewaySettings(VMStudioViewModel& studio, VMGuestOS system) {
    VMStudioTor& tor = studio.tor();
    // The setter goes through setTorExitCountry as a studio request, where the other fields here
    // write a setting directly. The value shown is the saved one.
    const Binding<QString> country(studio.settings->torExitCountry,
                                   [&studio](QString code) { studio.request(studio.tor().setTorExitCountry(code)); });
    // Built by a lambda so that the switch is made only for the guest systems that show it. The
    // lambda captures by reference, which holds because it is called before this function returns.
    const auto killSwitch = [&] {
        return Toggle(vexoText("Leak Kill-Switch", "Sızıntı Kilidi"),
                      settingsField(studio, &VexoVMSettings::torKillSwitchEnabled))
            .font(TextStyle::Caption)
            .with(ControlSize::Small)
            .tooltip(vexoText("Blocks non-LAN outbound UDP (WebRTC/QUIC) and IPv6 leaks inside Linux while Tor routing "
                              "is active. A change counts from the next time routing is applied.",
                              "Linux içinde Tor aktifken yerel ağ dışı UDP (WebRTC/QUIC) ve IPv6 sızıntılarını "
                              "engeller. Değişiklik, yönlendirme yeniden uygulanınca geçerli olur."));
    };
    // A new exit and a check of the exit are both disabled while isProbingTorIP is set, so neither
    // can be started from here during a probe.
    const View controls =
        Flow(10, 6,
             {torCountryPicker(vexoText("Global Exit", "Genel Çıkış"), country),
              VexoButton(vexoText("New Tor IP", "Yeni Tor IP"), "arrow.triangle.2.circlepath",
                         torRequest(studio, &VMStudioTor::rotateTorExitIP, Asker::person))
                  .disabled(*tor.isProbingTorIP)
                  .tooltip(vexoText("Send Tor SIGNAL NEWNYM for a brand-new Exit IP across all Tor-routed VMs",
                                    "Tor'a SIGNAL NEWNYM göndererek tüm bağlı VM'ler için anında yeni Tor IP al")),
              VexoButton(vexoText("Check Exit IP", "Tor IP Doğrula"), "checkmark.shield",
                         torRequest(studio, &VMStudioTor::verifyTorGatewayExitIP))
                  .disabled(*tor.isProbingTorIP)});
    // The kill switch is offered for Linux and BSD guests. Others see only the controls, though
    // the setting itself is global and keeps its value.
    return system == VMGuestOS::linux || system == VMGuestOS::bsd ? VexoSpread(controls, killSwitch()) : controls;
}

// The actions here concern this machine, and each needs only its id. They aren't disabled by the
// routing state, so routing can be applied again and direct access restored at any time.
View torRoutingButtons(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // Binds the machine's id to an operation that takes one. The reference captures last only as
    // long as this function, but torRequest copies the id into the action it returns.
    const auto request = [&](Operation (VMStudioTor::*operation)(QUuid)) {
        return torRequest(studio, operation, machine.id);
    };
    // Only the label depends on isRouted; the button calls routeVMThroughTor in both cases.
    const QString route =
        studio.tor().isRouted(machine.id)
            ? vexoText("Re-Apply Tor Routing to '{0}'", "'{0}' Tor Yönlendirmesini Yenile", {machine.name})
            : vexoText("Route '{0}' Through Tor IP", "'{0}' Makinesini Tor IP'sine Bağla", {machine.name});
    return Flow(8, 6,
                {VexoPrimaryButton(route, "bolt.shield.fill", request(&VMStudioTor::routeVMThroughTor)),
                 VexoButton(vexoText("Verify Guest IP", "VM Çıkış IP'sini Test Et"), "globe.badge.chevron.backward",
                            request(&VMStudioTor::verifyGuestTorIP))
                     .tooltip(vexoText(
                         "Runs {0} directly inside the VM (without proxy flags) to verify OS-level routing",
                         "VM içinden proxy bayrağı olmadan {0} sorgulayarak işletim sisteminin Tor IP'sini kanıtlar",
                         {TorExitCheck::host})),
                 VexoButton(vexoText("Send Enable/Disable Scripts to VM", "VM'e Aç/Kapat Betiği Gönder"),
                            "tray.and.arrow.down.fill", request(&VMStudioTor::dropTorScriptsToVM))
                     .tooltip(vexoText("Sends ready-to-run Enable/Disable Tor scripts straight into the VM (great for "
                                       "Windows or Desktop GUI without SSH)",
                                       "Çalıştırmaya hazır Tor Aç/Kapat betiklerini doğrudan VM içine gönderir "
                                       "(Windows veya SSH'sız masaüstü için ideal)")),
                 VexoButton(vexoText("Copy 1-Line Setup", "Tek Satır Komutu Kopyala"), "doc.on.doc",
                            request(&VMStudioTor::copyTorEnableCommand)),
                 VexoButton(vexoText("Restore Direct Internet", "Doğrudan İnternete Dön"),
                            "arrow.uturn.backward.circle", request(&VMStudioTor::disableTorRoutingOnVM))});
}

// Shown only if the machine has a gateway address. The line on screen comes from the spec, while
// the copy button passes the id and leaves the text to the studio.
View torEndpoints(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    return VexoWell(VexoSpread(Row(10, {Symbol("server.rack").foreground(torPurple()),
                                        VexoCode(studio.tor().endpointsLine(machine)).foreground(textSecondary)}),
                               VexoButton(vexoText("Copy Endpoints", "Adresleri Kopyala"), "doc.on.doc",
                                          torRequest(studio, &VMStudioTor::copyTorEndpoints, machine.id))));
}

} // namespace

View VMTorGatewayCardView(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // The spec is copied, as the Component's function may run after the caller's reference has
    // ended. Status and routing are read inside it, so each run works with the current ones.
    return Component([&studio, machine] {
        const VMTorGatewayStatus& tor = *studio.tor().torGatewayStatus;
        // Empty if the machine has no gateway address. The card then explains why in place of the
        // description and drops the routing and country notices and the endpoints. The settings,
        // routing buttons and bridges stay, since they don't read the address here.
        const auto gateway = VMStudioTor::guestGatewayIP(machine);
        return VexoTitledCard(
            torCardTitle(studio, tor),
            {gateway ? torDescription(machine, *gateway) : VexoNotice(VMStudioTor::whyUnroutable(machine), warning),
             when(gateway.has_value(),
                  [&] { return torRoutingNotice(studio.tor().routing(machine.id), machine.name, tor); }),
             when(gateway.has_value(),
                  [&] { return torCountryNotice(studio.tor().effectiveTorExitCountry(machine), tor); }),
             torMachineSettings(studio, machine), torGatewaySettings(studio, machine.guestOS),
             torRoutingButtons(studio, machine),
             when(gateway.has_value(), [&] { return torEndpoints(studio, machine); }), VMTorBridgesView(studio),
             when(tor.lastError.has_value(), [&] { return VexoCode(*tor.lastError).foreground(danger); })});
    });
}

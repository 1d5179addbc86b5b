/*
 * Shows the controls of the local web gateway and, below them, a card for each machine with its
 * port forwards. The gateway card reads port, listening state and problem from VMStudioGateway;
 * changes go back through a settings binding or a studio request. The machine cards only watch
 * their rules: Edit Rules moves the studio's selection to the machine's own port forward tab, and
 * PortForwardRow draws the live figures.
 */
#include "VexoVM/Network/VMPortForwardStudioView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoVM/Look/Bindings.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Network/PortForwardRow.h"

using namespace UI;
using namespace VexoGlassTokens;
using namespace Qt::StringLiterals;

namespace {

// Both texts name the port passed in, which is the gateway's own and not the number still being
// typed in the field beside them.
View gatewayTitle(quint16 gatewayPort, bool isListening) {
    const QColor& color = isListening ? success : textSecondary;
    const View title = Text(vexoText("Zero-Root Local Web Gateway (`*.vexovm.localhost:{0}`)",
                                     "Köksüz Yerel Web Ağ Geçidi (`*.vexovm.localhost:{0}`)", {gatewayPort}));
    const View subtitle = VexoCaption(vexoText("Access any running VM web app with zero sudo or /etc/hosts edits — "
                                               "even dynamic ports like http://3000.<vm>.vexovm.localhost:{0}!",
                                               "Sudo veya /etc/hosts düzenlemeden çalışan VM web servislerine ulaşın — "
                                               "http://3000.<vm>.vexovm.localhost:{0} gibi dinamik portlarla!",
                                               {gatewayPort}));
    return Row(12, {VexoTile("globe.badge.chevron.backward", color, 40),
                    Column(3, Leading,
                           {Row(8, {title.font(TextStyle::Headline),
                                    VexoBadge(isListening ? "ACTIVE" : "OFF", color).fixedSize()}),
                            subtitle})});
}

// The port is kept as text so that an empty or half-typed value can be held. Equality compares the
// text as well: 08080 counts as a change from 8080.
struct GatewayPortDraft {
    QString port;
    bool operator==(const GatewayPortDraft&) const = default;
};

View gatewayPortField(VMStudioViewModel& studio) {
    // The stored number is turned into text first, so that it can be compared with what is typed.
    // Apply shows only while the two differ.
    const GatewayPortDraft stored{QString::number(studio.settings->localDomainGatewayPort)};
    return Editing(QString(), stored, [&studio](const EditedForm<GatewayPortDraft>& form) {
        // Enter and the Apply button share this action. The form is copied into it because it runs
        // after this function has returned, and savedBy ties the edits to the operation that
        // setPort starts.
        const auto apply = [&studio, form] {
            studio.request(form.edits.savedBy(studio.gateway().setPort(form.now().port)));
        };
        return Row(6,
                   {TextField("Port", form.field(&GatewayPortDraft::port), {.onSubmit = apply}).monospaced().width(64),
                    when(form.now() != form.stored,
                         [&] { return VexoButton(vexoText("Apply", "Uygula"), {}, apply).fixedSize(); })});
    });
}

// The toggle writes the setting, while the primary button calls openIndex whether or not the
// gateway listens; only its wording changes. A problem is shown in either state, so a gateway that
// is off can still say why.
View gatewayCard(VMStudioViewModel& studio) {
    return Component([&studio] {
        VMStudioGateway& gateway = studio.gateway();
        const bool isListening = *gateway.isLocalGatewayListening;
        const View toggle = Toggle(View(), settingsField(studio, &VexoVMSettings::enableLocalDomainGateway))
                                .accessible(vexoText("Local Web Gateway", "Yerel Web Ağ Geçidi"));
        const View open = VexoPrimaryButton(isListening ? vexoText("Open Gateway Index", "Geçit Dizinini Aç")
                                                        : vexoText("Enable & Open Gateway", "Geçidi Aç ve Göster"),
                                            "safari.fill", [&studio] { studio.request(studio.gateway().openIndex()); });
        return VexoCard(
            {VexoSpread(gatewayTitle(gateway.port(), isListening), Group({gatewayPortField(studio), toggle, open})),
             when(gateway.problem().has_value(), [&] { return VexoNotice(*gateway.problem(), warning); })});
    });
}

// A heading for the machine cards that follow it on the page, which is why its list of content is
// empty.
View forwardersCard() {
    return VexoTitledCard(
        {.title = vexoText("Global TCP Port Forwarding Radar", "Global TCP Port Yönlendirme Radarı"),
         .symbol = "arrow.left.arrow.right.circle.fill",
         .subtitle = vexoText("A user-space TCP reverse proxy leads localhost ports straight into running NAT "
                              "machines, with neither firewall rules nor root.",
                              "Kullanıcı alanında çalışan bir TCP ters vekili, localhost portlarını güvenlik duvarı "
                              "kuralı ya da root gerekmeden doğrudan çalışan NAT makinelerine iletir.")},
        {});
}

// The address is shown whenever the caller has one, but the link by host name only while the
// gateway listens. The link asks for the URL by machine id at the click.
View guestAddress(VMStudioViewModel& studio, const VMMachineSpec& machine, const QString& address) {
    return Group(
        {VexoCode(address).foreground(success).fixedSize(), when(*studio.gateway().isLocalGatewayListening, [&] {
             return VexoTintedButton(
                 studio.gateway().hostName(machine.id), "globe", VMVisualStyle::accent(),
                 [&studio, id = machine.id] { studio.request(studio.gateway().openLocalGatewayURL(id)); });
         })});
}

View machineHeading(VMStudioViewModel& studio, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    // The three go together: the machine, the section that holds the inspector, and the
    // inspector's tab. Without the last one, the inspector would keep whichever tab was selected
    // before.
    const auto editRules = [&studio, id = machine.id] {
        studio.selectedMachineID = id;
        studio.selectedSection = VMStudioSection::machines;
        studio.selectedInspectorTab = VMInspectorTab::portForwards;
    };
    return VexoSpread(
        Row(8, {Symbol(facts(machine.guestOS).symbolName).foreground(VMVisualStyle::color(machine.guestOS)),
                Text(machine.name).font(TextStyle::Headline).lineLimit(1).truncation(Qt::ElideMiddle),
                VMRunStatePill(status),
                when(status.guestIPAddress.has_value(),
                     [&] { return guestAddress(studio, machine, *status.guestIPAddress); })}),
        VexoButton(vexoText("Edit Rules", "Kuralları Düzenle"), {}, editRules));
}

View watchedRule(VMStudioViewModel& studio, const QUuid& id, const VMPortForwardRule& rule, const QString& guest) {
    // With host port 8080, guest port 80 and the word guest in place of an address, this reads
    // localhost:8080 → guest:80.
    const QString address = u"localhost:%1 → %2:%3"_s.arg(rule.hostPort).arg(guest).arg(rule.guestPort);
    // The rule is copied into both lambdas, as the row calls them later. A live rule gets the
    // button only if the gateway says that it leads to a web server.
    return PortForwardRow(studio, id, rule, address, [&studio, rule](bool isLive) {
        return when(isLive && studio.gateway().leadsToWebServer(rule), [&] {
            return VexoButton(vexoText("Open HTTP", "Tarayıcıda Aç"), {},
                              [&studio, rule] { studio.request(studio.gateway().openForwardedPort(rule)); });
        });
    });
}

View machineForwardsCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // One copy of the status serves the heading and the rules, so the address is the same in both.
    const VMRuntimeStatus status = studio.status(machine.id);
    // Until the machine has an address, the word guest stands in for it, so its rules can still be
    // listed.
    const QString guest = status.guestIPAddress.value_or("guest");
    return VexoCard({
        machineHeading(studio, machine, status),
        machine.portForwards.isEmpty()
            ? VexoCaption(vexoText("No port forwards configured.", "Port yönlendirme kuralı tanımlı değil."))
            : LazyColumn(
                  11, Leading, machine.portForwards, &VMPortForwardRule::id,
                  [&studio, id = machine.id, guest](const auto& rule) { return watchedRule(studio, id, rule, guest); }),
    });
}

} // namespace

View VMPortForwardStudioView(VMStudioViewModel& studio) {
    // The list of machines is read inside a Component of its own, apart from the gateway card.
    // Rows are identified by machine id, so their identity doesn't depend on the order of the
    // list.
    const View machines = Component([&studio] {
        return LazyColumn(14, Leading, *studio.machines, &VMMachineSpec::id,
                          [&studio](const VMMachineSpec& machine) { return machineForwardsCard(studio, machine); });
    });
    return VexoPage({gatewayCard(studio), forwardersCard(), machines});
}

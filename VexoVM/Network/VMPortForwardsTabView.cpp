/*
 * Lets the user add, switch and remove the port forwards of one machine. New rules come from a
 * typed form or from a preset pill, and both end in the studio's addPortForward with the machine's
 * id. The list below is built from the spec's portForwards, and PortForwardRow adds the live state
 * to each rule. Switching and removing also go through the studio, by rule id and machine id, so
 * no view here changes the spec itself.
 */
#include "VexoVM/Network/VMPortForwardsTabView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Shared/TypedPort.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Network/PortForwardRow.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace Qt::StringLiterals;

namespace {

// Ports are held as text and turned into numbers only when a rule is added, so a field may be
// empty meanwhile. The defaults make a rule from 8080 to 80, labelled Web.
struct VMPortForwardFormState {
    Published<QString> newPortLabel{"Web"}, newHostPort{"8080"}, newGuestPort{"80"};
    Published<bool> bindAll;
};

// A coroutine, so the rule and the texts are taken by value: its frame then owns them, whatever
// happens to the form. Both ports are parsed before the studio is called, so an exception from
// typedPort would leave no half-filled rule behind.
Operation addRule(VMStudioViewModel& studio, QUuid id, VMPortForwardRule rule, QString hostPort, QString guestPort) {
    rule.hostPort = typedPort(hostPort);
    rule.guestPort = typedPort(guestPort);
    studio.addPortForward(rule, id);
    co_return {};
}

View addRuleForm(VMStudioViewModel& studio, const QUuid& id) {
    // The draft is tied to the machine's id, which separates what was typed for one machine from
    // the form of another.
    return Drafting<VMPortForwardFormState>(id, [&studio, id](VMPortForwardFormState& form) {
        // The form is captured by reference and its fields are read when this runs, so Enter in a
        // text field and the Add button both use the latest input.
        const auto add = [&studio, id, &form] {
            // The ports are left out here on purpose: addRule sets them from the typed text.
            const VMPortForwardRule rule{.label = *form.newPortLabel, .bindAllInterfaces = *form.bindAll};
            studio.request(addRule(studio, id, rule, *form.newHostPort, *form.newGuestPort));
        };
        const auto portField = [&](const QString& title, Published<QString>& text) {
            return TextField(title, text, {.onSubmit = add}).font(11.5).monospaced().width(85);
        };
        return Row(8, {
                          TextField("Label", form.newPortLabel, {.onSubmit = add}).width(110),
                          portField("Host Port", form.newHostPort),
                          Text(VexoLanguage::current().isRTL() ? "←" : "→").foreground(VexoGlassTokens::textSecondary),
                          portField("Guest Port", form.newGuestPort),
                          Toggle("LAN 0.0.0.0", form.bindAll).with(ToggleStyle::CheckBox).font(TextStyle::Caption),
                          VexoPrimaryButton(vexoText("Add", "Ekle"), "plus", add),
                      });
    });
}

// A preset skips the form and its parsing, since its ports are numbers already. One labelled Web
// with 8080 and 80 gets the title + Web (8080→80).
View presetButton(VMStudioViewModel& studio, const QUuid& id, const VMPortForwardRule::Preset& preset) {
    const QString title = u"+ %1 (%2→%3)"_s.arg(preset.label).arg(preset.host).arg(preset.guest);
    return VexoSelectablePill(
        {},
        [&studio, id, preset] {
            studio.addPortForward({.label = preset.label, .hostPort = preset.host, .guestPort = preset.guest}, id);
        },
        title);
}

View addRuleCard(VMStudioViewModel& studio, const QUuid& id) {
    return VexoTitledCard(
        {.title = vexoText("Zero-Root TCP Port Forwarding (Host → Guest)",
                           "Köksüz TCP Port Yönlendirme (Ana Makine → Misafir VM)"),
         .symbol = "arrow.left.arrow.right.circle.fill"},
        {addRuleForm(studio, id),
         Flow(6, 6, each(VMPortForwardRule::quickPresets(), &VMPortForwardRule::Preset::label, [&](const auto& preset) {
                  return presetButton(studio, id, preset);
              }))});
}

View editableRule(VMStudioViewModel& studio, const QUuid& id, const VMPortForwardRule& rule) {
    const QString address = u"%1:%2 → guest:%3"_s.arg(rule.bindAllInterfaces ? u"0.0.0.0" : u"127.0.0.1")
                                .arg(rule.hostPort)
                                .arg(rule.guestPort);
    // The flag for a live rule is ignored because both buttons apply in any state. The wording
    // follows rule.enabled, not whether the port is open.
    return PortForwardRow(studio, id, rule, address, [&studio, id, rule](bool) {
        return Group({VexoButton(rule.enabled ? vexoText("Disable", "Durdur") : vexoText("Enable", "Aç"), {},
                                 [=, &studio] { studio.togglePortForward(rule.id, id); }),
                      VexoSymbolButton("trash", vexoText("Delete Rule", "Kuralı Sil"),
                                       [=, &studio] { studio.removePortForward(rule.id, id); })});
    });
}

View rulesCard(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    // Shown only while there are no rules; after that the list takes the hint's place.
    const QString hint = vexoText(
        "Add any TCP port forward (e.g. 8080→80 or 5433→5432). Rules activate automatically as soon as the VM boots "
        "and receives its IP.",
        "TCP port yönlendirme ekleyin (örn. 8080→80 veya 5433→5432). VM açılıp IP aldığında otomatik devreye girer.");
    return VexoTitledCard(
        {.title = vexoText("Configured Rules ({0})", "Tanımlı Kurallar ({0})", {machine.portForwards.size()}),
         .subtitle = machine.portForwards.isEmpty() ? hint : QString()},
        {when(!machine.portForwards.isEmpty(), [&] {
            return LazyColumn(11, Leading, machine.portForwards, &VMPortForwardRule::id,
                              [&studio, id = machine.id](const auto& rule) { return editableRule(studio, id, rule); });
        })});
}

} // namespace

View VMPortForwardsTabView(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    return VexoPage({addRuleCard(studio, machine.id), rulesCard(studio, machine)});
}

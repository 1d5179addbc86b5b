/*
 * Lets the user choose a Tor bridge mode and paste bridge lines in a section that can be folded.
 * Edits live in a BridgeDraft that starts from the saved settings; only the save button hands them
 * to setTorBridgeConfiguration, mode and lines together. The header shows the saved mode, while
 * the controls inside follow the draft.
 */
#include "VexoVM/Network/VMTorBridgesView.h"
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Tor/TorPrograms.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Mode and lines are compared and saved as one value, so a change to either counts as an unsaved
// edit.
struct BridgeDraft {
    VMTorBridgeMode mode;
    QString lines;
    bool operator==(const BridgeDraft&) const = default;
};
using BridgeForm = EditedForm<BridgeDraft>;

// Takes the saved mode, not the edited one, so the badge doesn't announce a bridge before it is
// stored. Without a saved bridge there is no badge.
View bridgesHeader(VMTorBridgeMode saved) {
    return Row(8, {Label(vexoText("Censorship-Resistant Tor Bridges (obfs4 / Snowflake)",
                                  "Sansür Aşma Tor Köprüleri (obfs4 / Snowflake)"),
                         "lock.shield.fill")
                       .font(TextStyle::Caption, QFont::DemiBold)
                       .foreground(textPrimary),
                   when(saved != VMTorBridgeMode::none,
                        [&] { return VexoBadge(Platform::rawValue(saved).toUpper(), VMVisualStyle::torPurple()); })});
}

// A mode that needs no transport program gets an empty view. For the others the program is looked
// up each time the badge is built, and the hint for installing it shows when none is found.
View transportBadge(VMTorBridgeMode mode) {
    if (!TorPrograms::needsTransport(mode)) return {};
    const bool isReady = TorPrograms::locatePluggableTransport(mode).has_value();
    return VexoBadge(isReady ? vexoText("TRANSPORT READY", "EKLENTİ HAZIR") : TorPrograms::installHint(mode),
                     isReady ? success : warning)
        .padding(0, 4); // beside the taller picker
}

View bridgeModeRow(VMStudioViewModel& studio, const BridgeForm& form) {
    QList<Choice<VMTorBridgeMode>> modes;
    for (const VMTorBridgeMode mode : Platform::allCases<VMTorBridgeMode>())
        modes.append({mode, vexoText(facts(mode).labelEN, facts(mode).labelTR)});
    const QString label = vexoText("Bridge Mode", "Köprü Modu");
    // The badge follows the edited mode, so a missing transport is noticed before saving.
    return VexoSpread(
        Flow(10, 6,
             {Row(8, {VexoCaption(label), PopUp(label, form.field(&BridgeDraft::mode), modes)}).fixedSize(),
              transportBadge(form.now().mode)}),
        VexoButton(vexoText("Get Bridges", "Köprü Al"), "safari",
                   [&studio] { openInBrowser(studio.desktop, QUrl("https://bridges.torproject.org/options")); }));
}

View bridgeLinesEditor(const BridgeForm& form) {
    return VexoField(
        vexoText(
            "Paste one bridge per line (e.g. `obfs4 <IP:PORT> <FINGERPRINT> cert=... iat-mode=0` or `snowflake ...`):",
            "Her satıra bir köprü adresi yapıştırın (örn. `obfs4 <IP:PORT> <PARMAK_IZI> cert=... iat-mode=0` veya "
            "`snowflake ...`):"),
        TextArea({}, form.field(&BridgeDraft::lines), {3, 5}, {.name = vexoText("Bridge Lines", "Köprü Satırları")})
            .font(11)
            .monospaced());
}

// Only the wording depends on whether Tor runs; the click does the same in both cases. The form is
// copied for use after this function has returned.
View saveBridgesButton(VMStudioViewModel& studio, const BridgeForm& form) {
    return VexoPrimaryButton(studio.tor().torGatewayStatus->isRunning
                                 ? vexoText("Save & Restart Tor with Bridges", "Kaydet ve Tor'u Köprüyle Başlat")
                                 : vexoText("Save Bridge Settings", "Köprü Ayarlarını Kaydet"),
                             "checkmark.shield.fill", [&studio, form] {
                                 const auto [mode, lines] = form.now();
                                 studio.request(
                                     form.edits.savedBy(studio.tor().setTorBridgeConfiguration(mode, lines)));
                             });
}

} // namespace

// Editing wraps the Component, so the draft is kept outside the view that folds. Choosing none
// hides the editor for the lines but doesn't clear them from the draft.
View VMTorBridgesView(VMStudioViewModel& studio) {
    const BridgeDraft saved{studio.settings->torBridgeMode, studio.settings->torBridgeLines};
    return Editing(QString(), saved, [&studio](const BridgeForm& form) {
        return Component([&studio, form](Published<bool>& isExpanded) {
            const View shown = VexoWell(Disclosure(bridgesHeader(form.stored.mode), isExpanded, [&] {
                return Column(8, Leading,
                              {bridgeModeRow(studio, form),
                               when(form.now().mode != VMTorBridgeMode::none, [&] { return bridgeLinesEditor(form); }),
                               saveBridgesButton(studio, form).fillWidth(Trailing)});
            }));
            // Unsaved edits open the section when it appears, so they aren't hidden behind a
            // header that still shows the saved mode. If the draft equals the settings, it starts
            // folded.
            return shown.onAppear([&isExpanded, form] { isExpanded = form.now() != form.stored; });
        });
    });
}

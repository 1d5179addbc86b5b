#include "VexoVM/Network/VMTorBridgesView.h"
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Tor/TorPrograms.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

struct BridgeDraft {
    explicit BridgeDraft(const VexoVMSettings& saved) : mode(saved.torBridgeMode), lines(saved.torBridgeLines) {}
    Published<bool> isExpanded;
    Published<VMTorBridgeMode> mode;
    Published<QString> lines;
};

View bridgesHeader(VMTorBridgeMode saved) {
    return Row(8, {Label(vexoText("Censorship-Resistant Tor Bridges (obfs4 / Snowflake)",
                                  "Sansür Aşma Tor Köprüleri (obfs4 / Snowflake)"),
                         "lock.shield.fill")
                       .font(TextStyle::Caption, QFont::DemiBold)
                       .foreground(textPrimary),
                   when(saved != VMTorBridgeMode::none,
                        [&] { return VexoBadge(Platform::rawValue(saved).toUpper(), VMVisualStyle::torPurple()); })});
}

View transportBadge(VMTorBridgeMode mode) {
    if (!TorPrograms::needsTransport(mode)) return {};
    const bool isReady = TorPrograms::locatePluggableTransport(mode).has_value();
    return VexoBadge(isReady ? vexoText("TRANSPORT READY", "EKLENTİ HAZIR") : TorPrograms::installHint(mode),
                     isReady ? success : warning)
        .padding(0, 4); // beside the taller picker
}

View bridgeModeRow(VMStudioViewModel& studio, BridgeDraft& draft) {
    QList<Choice<VMTorBridgeMode>> modes;
    for (const VMTorBridgeMode mode : Platform::allCases<VMTorBridgeMode>())
        modes.append({mode, vexoText(facts(mode).labelEN, facts(mode).labelTR)});
    const QString label = vexoText("Bridge Mode", "Köprü Modu");
    return VexoSpread(Flow(10, 6,
                           {Row(8, {VexoCaption(label), PopUp(label, Binding(draft.mode), modes)}).fixedSize(),
                            transportBadge(*draft.mode)}),
                      VexoButton(vexoText("Get Bridges", "Köprü Al"), "safari", [&studio] {
                          openInBrowser(studio.desktop, QUrl("https://bridges.torproject.org/options"));
                      }));
}

View bridgeLinesEditor(BridgeDraft& draft) {
    return VexoField(
        vexoText(
            "Paste one bridge per line (e.g. `obfs4 <IP:PORT> <FINGERPRINT> cert=... iat-mode=0` or `snowflake ...`):",
            "Her satıra bir köprü adresi yapıştırın (örn. `obfs4 <IP:PORT> <PARMAK_IZI> cert=... iat-mode=0` veya "
            "`snowflake ...`):"),
        TextArea({}, draft.lines, {3, 5}, {.name = vexoText("Bridge Lines", "Köprü Satırları")}).font(11).monospaced());
}

View saveBridgesButton(VMStudioViewModel& studio, BridgeDraft& draft) {
    return VexoPrimaryButton(studio.tor().torGatewayStatus->isRunning
                                 ? vexoText("Save & Restart Tor with Bridges", "Kaydet ve Tor'u Köprüyle Başlat")
                                 : vexoText("Save Bridge Settings", "Köprü Ayarlarını Kaydet"),
                             "checkmark.shield.fill", [&] {
                                 studio.request(studio.tor().setTorBridgeConfiguration(*draft.mode, *draft.lines));
                             });
}

} // namespace

View VMTorBridgesView(VMStudioViewModel& studio) {
    return Component(
        [&studio] { return std::make_unique<BridgeDraft>(*studio.settings); },
        [&studio](BridgeDraft& draft) {
            return VexoWell(Disclosure(bridgesHeader(studio.settings->torBridgeMode), draft.isExpanded, [&] {
                return Column(8, Leading,
                              {bridgeModeRow(studio, draft),
                               when(*draft.mode != VMTorBridgeMode::none, [&] { return bridgeLinesEditor(draft); }),
                               saveBridgesButton(studio, draft).fillWidth(Trailing)});
            }));
        });
}

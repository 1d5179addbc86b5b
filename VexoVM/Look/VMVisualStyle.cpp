/*
 * Maps run states and guest systems to fixed colours and builds the two small badges that show
 * them. Each badge takes its words or symbol from facts() and its colour from the color() overload
 * for the same enum value, so text and tint can't drift apart. The accent and the Tor purple are
 * offered for views outside these badges too.
 */
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoKit/Look/VexoBadge.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoProductPalette.h"
#include "VexoKit/Texts/VexoText.h"

using namespace UI;

// Built on the first call and kept for the rest of the program, so callers may hold on to the
// reference.
const QColor& VMVisualStyle::accent() {
    static const QColor accent = accentColor(VexoProductPalette::deepCobalt);
    return accent;
}

QColor VMVisualStyle::torPurple() { return colorFromHex(0xB894FF, 1); }

QColor VMVisualStyle::color(VMRunState state) {
    switch (state) {
    case VMRunState::stopped: return colorFromHex(0xC3CDDF, 1);
    case VMRunState::hibernated: return colorFromHex(0xD0B8FF, 1);
    case VMRunState::running: return VexoGlassTokens::success;
    case VMRunState::paused: return colorFromHex(0x7CC5FF, 1);
    case VMRunState::starting:
    case VMRunState::savingState:
    case VMRunState::stopping:
    case VMRunState::installing: return VexoGlassTokens::warning;
    case VMRunState::error: return colorFromHex(0xFF9AAA, 1);
    }
    // Each listed case returns, so only a value outside them gets here, which is undefined
    // behaviour. A new run state needs its own case above.
    Q_UNREACHABLE();
}

QColor VMVisualStyle::color(VMGuestOS os) {
    switch (os) {
    case VMGuestOS::macOS: return colorFromHex(0x9AD8FF, 1);
    case VMGuestOS::linux: return colorFromHex(0xFFB85C, 1);
    case VMGuestOS::windows: return colorFromHex(0x56D8FF, 1);
    case VMGuestOS::bsd: return colorFromHex(0xFF6B6B, 1);
    case VMGuestOS::android: return colorFromHex(0x4ADE80, 1);
    case VMGuestOS::other: return colorFromHex(0xC084FC, 1);
    }
    Q_UNREACHABLE();
}

View VMRunStatePill(const VMRuntimeStatus& status) {
    const auto mark = [](const QString& word, const QColor& color) {
        return Text(word).font(9, QFont::ExtraBold).foreground(color);
    };
    const auto& state = facts(status.state);
    // The marks are added to the state's label and don't replace it. HEADLESS also needs the
    // running state, so a stopped machine with isHeadless set doesn't show it.
    const View words = Group({Text(vexoText(state.labelEN, state.labelTR)),
                              when(status.isBurnerSession, [&] { return mark("BURNER", VexoGlassTokens::warning); }),
                              when(status.isHeadless && status.state == VMRunState::running,
                                   [&] { return mark("HEADLESS", VMVisualStyle::accent()); })});
    return VexoBadge(words, VMVisualStyle::color(status.state), {.dot = true, .size = 10});
}

View VMGuestOSBadge(VMGuestOS os) {
    const auto& guest = facts(os);
    return VexoBadge(guest.shortBadge, VMVisualStyle::color(os),
                     {.symbol = guest.symbolName, .size = 10, .plain = true});
}

/*
 * Turns a machine's run state and guest system into colours, and builds two small capsules from
 * them, one for the state and one for the system. Both go the same way: facts() gives the words or
 * the symbol, the color() overload for that enum gives the tint, and capsule() uses that one tint
 * for content and backing. The accent colour alone is kept between calls.
 */
#include "VexoVM/Studio/VMVisualStyle.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoProductPalette.h"
#include "VexoKit/Texts/VexoText.h"

using namespace UI;

// Built on the first call and kept for the life of the program, so the returned reference stays
// valid.
const QColor& VMVisualStyle::accent() {
    static const QColor accent = accentColor(VexoProductPalette::deepCobalt);
    return accent;
}

// Without a default case, a compiler that checks enum switches can point to a state added without
// a colour. Running past the switch is undefined behaviour, so the value must be one of the
// enumerators.
QColor VMVisualStyle::color(VMRunState state) {
    switch (state) {
    case VMRunState::stopped: return VexoGlassTokens::textMuted;
    case VMRunState::hibernated: return colorFromHex(0xB894FF, 1);
    case VMRunState::running: return VexoGlassTokens::success;
    case VMRunState::paused: return colorFromHex(0x7CC5FF, 1);
    case VMRunState::starting:
    case VMRunState::savingState:
    case VMRunState::stopping:
    case VMRunState::installing: return VexoGlassTokens::warning;
    case VMRunState::error: return VexoGlassTokens::danger;
    }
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

static View capsule(const View& content, const QColor& color, double margin, double opacity) {
    return content.lineLimit(1).foreground(color).padding(margin, 3).background(Capsule().fill(faded(color, opacity)));
}

View VMRunStatePill(const VMRuntimeStatus& status) {
    const auto mark = [](const QString& word, const QColor& color) {
        return Text(word).font(9, QFont::ExtraBold).monospaced().foreground(color);
    };
    const auto& state = facts(status.state);
    const QColor color = VMVisualStyle::color(status.state);
    // BURNER shows in whatever state the session is, HEADLESS only while the machine runs: a
    // stopped headless machine shows just its state.
    const View content =
        Row(5, {Circle().fill(color).size(7, 7),
                Text(vexoText(state.labelEN, state.labelTR)).font(10, QFont::Bold).monospaced(),
                when(status.isBurnerSession, [&] { return mark(QStringLiteral("BURNER"), VexoGlassTokens::warning); }),
                when(status.isHeadless && status.state == VMRunState::running,
                     [&] { return mark(QStringLiteral("HEADLESS"), VMVisualStyle::accent()); })});
    return capsule(content, color, 8, 0.15);
}

View VMGuestOSBadge(VMGuestOS os) {
    const auto& guest = facts(os);
    const View content = Row(4, {Symbol(guest.symbolName), Text(guest.shortBadge)}).font(10, QFont::Bold);
    return capsule(content, VMVisualStyle::color(os), 7, 0.16);
}

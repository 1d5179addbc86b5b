/*
 * Sets up the look that the whole process shares and builds the glass pieces that views are made
 * of. installVexoLook writes the fonts, colours and language into the base environment and into
 * Qt's own palette, then keeps the language up to date through a subscription. The remaining
 * functions draw with the translucent tokens, which count on a dark ground behind them. Button
 * styles are functions of the button's state, so hovering and pressing change the look without the
 * caller's help.
 */
#include "VexoKit/Look/VexoGlass.h"
#include "Platform/UI/Controls/Composed.h"
#include "Platform/UI/Controls/FieldGround.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Texts/VexoLanguage.h"
#include <QApplication>
#include <QStandardPaths>
#include <QToolTip>

using namespace UI;
using namespace VexoGlassTokens;

// Needs a live QApplication, because qApp is dereferenced below. The font families are set first,
// before any Font is resolved here.
void installVexoLook(VexoProductPalette palette) {
    Font::families = {"Inter"};
    Font::fixedFamilies = {"JetBrains Mono"};
    // A reference, so the assignments below change the shared base environment and not a copy.
    auto& base = Environment::base();
    base.foreground = textPrimary;
    base.tint = accentColor(palette);
    const auto stops = groundStops(palette);
    base.ground = Fill::linear({stops.topLeft, stops.middle, stops.bottomRight}, {0, 0}, {1, 1});

    // What Qt itself shows: tooltips, scroll bars, file panels.
    QPalette colors(stops.middle, stops.middle);
    colors.setColor(QPalette::Base, stops.bottomRight);
    colors.setColor(QPalette::AlternateBase, stops.middle);
    colors.setColor(QPalette::ToolTipBase, stops.bottomRight);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText,
                            QPalette::HighlightedText, QPalette::BrightText}) {
        // Without a group, setColor writes the role for all groups, Disabled among them. The faded
        // white must therefore come second, or it would be overwritten.
        colors.setColor(role, Qt::white);
        colors.setColor(QPalette::Disabled, role, faded(Qt::white, 0.4));
    }
    colors.setColor(QPalette::PlaceholderText, textSecondary);
    // A factor of 130 makes the colour 30 percent brighter, which sets a selection apart from the
    // ground.
    colors.setColor(QPalette::Highlight, stops.topLeft.lighter(130));
    colors.setColor(QPalette::Link, accentColor(palette));
    QApplication::setPalette(colors);
    QToolTip::setPalette(colors);
    // Plasma draws the title bars in the colours that stand here, else in light ones.
    qApp->setProperty("KDE_COLOR_SCHEME_PATH",
                      QStandardPaths::locate(QStandardPaths::GenericDataLocation, "color-schemes/BreezeDark.colors"));
    // Static, so it outlives this function and is created once, even if the look is installed
    // again.
    static const Platform::Observation fonts([] {
        QApplication::setFont(Font{}.resolved());
        QToolTip::setFont(Font{11.5}.resolved());
    });

    // Sets the language for the first views; the subscription below takes over from there. Being
    // static, that too is made once and stays.
    language() = VexoLanguage::current().locale();
    static const auto follow =
        vexoLanguageDidChange.subscribeOnMainThread([](VexoLanguage chosen) { language() = chosen.locale(); });
}

// ------------------------------------------------------------------------------------------------ ground and cards
struct GlassGroundNode : NodeOf<class GlassGroundElement> {
    VexoProductPalette palette{};
};

class GlassGroundElement : public ComposedOf<GlassGroundNode> {
    // From the corner where people begin to read.
    View compose() override {
        const auto stops = groundStops(node().palette);
        // Mirrored, `from` is 1: the linear fill then runs from (1, 0) to (0, 1) and the shine is
        // centred on (1, 0), so both start at the top right.
        const double from = environment().mirrored ? 1 : 0;
        const Fill ground = Fill::linear({stops.topLeft, stops.middle, stops.bottomRight}, {from, 0}, {1 - from, 1});
        // Both stops are white and differ in opacity alone, so the shine fades out without
        // shifting in hue.
        const Fill shine = Fill::radial({colorFromHex(0xFFFFFF, 0.09), colorFromHex(0xFFFFFF, 0)}, {from, 0}, 20, 520);
        return Ground({ground, shine});
    }
};

View VexoGroundBackground(VexoProductPalette palette) {
    return make<GlassGroundNode>([&](GlassGroundNode& n) { n.palette = palette; });
}

View VexoGlassCard(double padding, double cornerRadius, const View& content) {
    // Padding comes before the background, so the glass covers it too; the other way round it
    // would be a margin outside the card.
    return content.padding(padding).background(Rounded(cornerRadius).fill(surface1).border(borderSubtle, 1));
}

// ------------------------------------------------------------------------------------------------ buttons
ButtonStyle VexoPrimaryButtonStyle() {
    return {.look =
                [](const ButtonState& state) {
                    // `press` blends the look where `pressed` would switch it. At 0 the fill is
                    // 0.96 at full size, at 0.5 it is 0.89 at scale 0.99, and at 1 it is 0.82 at
                    // scale 0.98.
                    return state.label.lineLimit(1)
                        .font(13, QFont::DemiBold)
                        .foreground(colorFromHex(0x000000, 0.9))
                        .padding(14, 7)
                        .background(Rounded(9).fill(colorFromHex(0xFFFFFF, 0.96 - 0.14 * state.press)))
                        .scale(1 - 0.02 * state.press);
                },
            .shape = Rounded(9),
            .milliseconds = 120};
}

ButtonStyle VexoGlassButtonStyle(bool isActive) {
    return {.look =
                [isActive](const ButtonState& state) {
                    const Shape shape = Rounded(8);
                    // The overlay is there at rest as well, with an opacity of 0, so hovering
                    // changes a colour and not the structure of the view.
                    const View back = shape.fill(isActive ? surface3 : surface2)
                                          .border(isActive ? borderStrong : borderSubtle, 1)
                                          .overlay(shape.fill(faded(Qt::white, state.hovered ? 0.05 : 0)));
                    return state.label.lineLimit(1)
                        .font(12.5, QFont::Medium)
                        .foreground(textPrimary)
                        .padding(11, 6)
                        .background(back)
                        .opacity(state.pressed ? 0.78 : 1);
                },
            .shape = Rounded(8)};
}

// ------------------------------------------------------------------------------------------------ the rest
View VexoFlowLayout(double spacing, double lineSpacing, const Views& views) {
    return Flow(spacing, lineSpacing, views);
}

View VexoToastBanner(const QString& message, bool isError) {
    const QString symbol = isError ? "exclamationmark.triangle.fill" : "checkmark.circle.fill";
    // The notification role sits on the text alone, so what is announced is the message and not
    // the symbol.
    return Row(8, {Symbol(symbol).foreground(isError ? warning : success),
                   Text(message)
                       .font(TextStyle::Callout, QFont::Medium)
                       .foreground(Qt::white)
                       .accessible({}, {}, QAccessible::Notification)})
        .padding(16, 10)
        .background(
            Capsule().fill(colorFromHex(0x0B1830, 1)).border(borderSubtle, 1)) // opaque: it is read on any picture
        .shadow({.color = colorFromHex(0x000000, 0.35), .radius = 12, .y = 4});
}

View vexoGlassInputField(const View& field, double cornerRadius, double horizontalPadding, double verticalPadding) {
    // FieldGround goes around the finished field, with its padding and background, not just around
    // the line of text.
    return FieldGround(field.with(TextFieldStyle::Plain)
                           .font(12.5)
                           .foreground(textPrimary)
                           .padding(horizontalPadding, verticalPadding)
                           .background(Rounded(cornerRadius).fill(surface2).border(borderSubtle, 1)));
}

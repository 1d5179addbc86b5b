/*
 * Guards the colours of the product palettes. One test compares each palette's ground as fractions
 * with the same ground as 8-bit colours. The other works out contrast as the web accessibility
 * guidelines define it, for small print on a card and for coloured ink on tinted cards.
 */
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Look/InkOnTint.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoProductPalette.h"
#include <cmath>
#include <gtest/gtest.h>

TEST(VexoProductPalette, FractionsGiveTheSameGroundAsTheColours) {
    EXPECT_EQ(rgbStops(VexoProductPalette::deepCobalt).first(), (VexoRGB{0.114, 0.306, 0.537}));
    for (const auto palette : Platform::allCases<VexoProductPalette>()) {
        const auto ground = groundStops(palette);
        const QColor colors[] = {ground.topLeft, ground.middle, ground.bottomRight};
        const auto fractions = rgbStops(palette);
        for (int i = 0; i < 3; ++i) {
            // The fractions are rounded, so they need to agree only to the nearest step: 0.114 *
            // 255 is 29.07 and must match 29.
            EXPECT_EQ(std::lround(fractions[i].r * 255), colors[i].red());
            EXPECT_EQ(std::lround(fractions[i].g * 255), colors[i].green());
            EXPECT_EQ(std::lround(fractions[i].b * 255), colors[i].blue());
        }
    }
}

// Where cards begin: a quarter of the way across the ground, which is lightest in its corner.
TEST(VexoGlassTokens, SmallPrintIsReadableOnACard) {
    const auto ground = groundStops(VexoProductPalette::deepCobalt);
    // Relative luminance: each channel is made linear first, then weighted by how bright the eye
    // finds it, green most and blue least.
    const auto light = [](const VexoRGB& color) {
        const auto linear = [](double part) {
            return part <= 0.03928 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
        };
        return 0.2126 * linear(color.r) + 0.7152 * linear(color.g) + 0.0722 * linear(color.b);
    };
    // A share of 0 gives the first colour and 1 the second. With the upper colour's alpha as the
    // share, this is how over lays it on an opaque one.
    const auto mixed = [](const QColor& a, const QColor& b, double share) {
        const auto part = [&](float from, float to) { return from + (to - from) * share; };
        return QColor::fromRgbF(float(part(a.redF(), b.redF())), float(part(a.greenF(), b.greenF())),
                                float(part(a.blueF(), b.blueF())));
    };
    const auto over = [&](const QColor& below, const QColor& above) { return mixed(below, above, above.alphaF()); };
    const auto lightOf = [&](const QColor& color) {
        // The 0.05 is part of the contrast formula and must be on both sides of the division:
        // white on black gives 1.05 / 0.05 = 21.
        return light({color.redF(), color.greenF(), color.blueF()}) + 0.05;
    };
    const QColor card = over(mixed(ground.topLeft, ground.middle, 0.5), VexoGlassTokens::surface1);
    // 4.5 is the least contrast the guidelines accept for text of normal size.
    EXPECT_GE(lightOf(over(card, VexoGlassTokens::textSecondary)) / lightOf(card), 4.5);

    const QList<QColor> signalColors{VexoGlassTokens::danger, VexoGlassTokens::warning, VexoGlassTokens::success,
                                     accentColor(VexoProductPalette::deepCobalt)};
    // The plain card and one for each of the four signal colours as chosen. With the secondary
    // text colour as a fifth ink, 25 pairs are checked below.
    QList<QColor> cards{card};
    for (const QColor& color : signalColors) cards += over(card, tintOfChosen(color));
    for (const QColor& color : signalColors + QList{VexoGlassTokens::textSecondary}) {
        QColor tint = color;
        // The ink is measured against the tint laid on the card, not against the card alone.
        tint.setAlphaF(0.16f);
        for (const QColor& below : cards)
            EXPECT_GE(lightOf(inkOnTint(color)) / lightOf(over(below, tint)), 4.5)
                << qPrintable(color.name() + " on " + below.name());
    }
}

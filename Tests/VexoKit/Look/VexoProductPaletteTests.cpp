#include "Platform/Foundation/Json.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoProductPalette.h"
#include <cmath>
#include <gtest/gtest.h>

TEST(VexoGlassTokens, AColourIsMadeOfItsLowThreeBytes) {
    EXPECT_EQ(colorFromHex(0xAB3EE6A8, 1), VexoGlassTokens::success);
    EXPECT_EQ(VexoGlassTokens::success, QColor(62, 230, 168));
    EXPECT_EQ(colorFromHex(0xFFFFFF, 0.06), VexoGlassTokens::surface1);
}

TEST(VexoProductPalette, IsStoredByItsExactName) {
    EXPECT_EQ(Json::encode(VexoProductPalette::deepAmber), QJsonValue("deepAmber"));
    EXPECT_EQ(Json::decode<VexoProductPalette>("deepCyan"), VexoProductPalette::deepCyan);
    EXPECT_FALSE(Platform::fromRawValue<VexoProductPalette>(u"deepcyan"));
    EXPECT_EQ(Platform::allCases<VexoProductPalette>().size(), 9);
}

TEST(VexoProductPalette, FractionsGiveTheSameGroundAsTheColours) {
    EXPECT_EQ(rgbStops(VexoProductPalette::deepCobalt).first(), (VexoRGB{0.114, 0.306, 0.537}));
    for (const auto palette : Platform::allCases<VexoProductPalette>()) {
        const auto ground = groundStops(palette);
        const QColor colors[] = {ground.topLeft, ground.middle, ground.bottomRight};
        const auto fractions = rgbStops(palette);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(std::lround(fractions[i].r * 255), colors[i].red());
            EXPECT_EQ(std::lround(fractions[i].g * 255), colors[i].green());
            EXPECT_EQ(std::lround(fractions[i].b * 255), colors[i].blue());
        }
    }
}

/*
 * Turns a palette into colours by taking the enumerator's number as an index into one constant
 * table. The ground stops become opaque colours first, and the fractions are worked out from
 * those, so both forms come from the same row.
 */
#include "VexoKit/Look/VexoProductPalette.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include <cmath>

namespace {

struct PaletteRow {
    quint32 accent, topLeft, middle, bottomRight;
};

// Rows stand in the order of the enumerators. A palette added to the enum needs its row at the
// same place, or the palettes after it take their neighbour's colours.
constexpr PaletteRow rows[] = {
    {0xA98BFF, 0x462A7D, 0x311F59, 0x1D133B}, // deepViolet
    {0xFF6B9D, 0x7A2248, 0x4A1634, 0x240D1D}, // deepCrimson
    {0xFFA95C, 0x783C1E, 0x4A2515, 0x24130C}, // deepAmber
    {0x47E6C1, 0x156256, 0x103F3D, 0x0B2124}, // deepEmerald
    {0x5CC4FF, 0x1D4E89, 0x16335E, 0x0D1C38}, // deepCobalt
    {0x7CA4FF, 0x24347A, 0x182356, 0x0D1433}, // deepIndigo
    {0x66D9EF, 0x1F4A5C, 0x153445, 0x0C1F2B}, // deepAbyss
    {0xF472D0, 0x6E1F63, 0x471645, 0x240B26}, // deepCoral
    {0x38E8FF, 0x0D5668, 0x0B3A4A, 0x07202B}, // deepCyan
};

VexoRGB fractions(const QColor& color) {
    // Rounds to three decimals: a red of 0x1D is 29, 29 * 1000 / 255 is 113.7, which rounds to 114
    // and gives 0.114.
    const auto rounded = [](double part) { return std::round(part * 1000 / 255) / 1000; };
    return {rounded(color.red()), rounded(color.green()), rounded(color.blue())};
}

} // namespace

QColor accentColor(VexoProductPalette palette) { return colorFromHex(rows[int(palette)].accent, 1); }

VexoGroundStops groundStops(VexoProductPalette palette) {
    const PaletteRow& row = rows[int(palette)];
    return {colorFromHex(row.topLeft, 1), colorFromHex(row.middle, 1), colorFromHex(row.bottomRight, 1)};
}

QList<VexoRGB> rgbStops(VexoProductPalette palette) {
    const auto stops = groundStops(palette);
    return {fractions(stops.topLeft), fractions(stops.middle), fractions(stops.bottomRight)};
}

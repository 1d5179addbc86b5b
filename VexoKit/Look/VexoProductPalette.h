#pragma once
#include <QColor>
#include <QList>

// One of nine palettes for each product of the suite; this application's is deepCobalt.
enum class VexoProductPalette {
    deepViolet,
    deepCrimson,
    deepAmber,
    deepEmerald,
    deepCobalt,
    deepIndigo,
    deepAbyss,
    deepCoral,
    deepCyan
};

struct VexoGroundStops {
    QColor topLeft, middle, bottomRight;
};
struct VexoRGB {
    double r, g, b;
    bool operator==(const VexoRGB&) const = default;
};

QColor accentColor(VexoProductPalette palette);
VexoGroundStops groundStops(VexoProductPalette palette);
QList<VexoRGB> rgbStops(VexoProductPalette palette); // the ground stops as fractions of three decimals

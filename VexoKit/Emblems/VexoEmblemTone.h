#pragma once
#include <QColor>
#include <optional>

// What a shape of an emblem is filled or stroked with: a colour, or a hole through the ink drawn so far.
struct VexoFlatPaint {
    QColor color;
    std::optional<double> cutout; // the share of the ink that it removes
    bool operator==(const VexoFlatPaint&) const = default;
};

// The inks of one emblem. White glass has white inks on a transparent ground and cuts details out of them; flat light
// has coloured inks and paints the same details in a pale tint.
struct VexoEmblemTone {
    QColor primaryColor, accentColor;
    bool isWhiteGlass = false;

    static const VexoEmblemTone& whiteGlass();
    static VexoEmblemTone flatLight(const QColor& primary, const QColor& accent) { return {primary, accent, false}; }

    VexoFlatPaint primary() const { return {primaryColor}; }
    VexoFlatPaint accent() const { return {accentColor}; }
    VexoFlatPaint mid() const { return primaryAlpha(0.46); }
    VexoFlatPaint soft() const { return primaryAlpha(isWhiteGlass ? 0.16 : 0.11); }
    VexoFlatPaint stroke() const { return primaryAlpha(isWhiteGlass ? 0.42 : 0.28); }
    VexoFlatPaint onPrimaryAccent() const { return isWhiteGlass ? VexoFlatPaint{{}, 0.86} : accent(); }
    VexoFlatPaint primaryAlpha(double alpha) const;
    VexoFlatPaint accentAlpha(double alpha) const;
    VexoFlatPaint cutout(double alpha) const;
};

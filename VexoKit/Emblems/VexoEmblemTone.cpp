/*
 * Derives an emblem's paints from its two inks by replacing their alpha, and settles whether a
 * detail is cut out of the ink or painted over it.
 */
#include "VexoKit/Emblems/VexoEmblemTone.h"
#include <algorithm>

static QColor withAlpha(QColor color, double alpha) {
    color.setAlphaF(float(alpha));
    return color;
}

const VexoEmblemTone& VexoEmblemTone::whiteGlass() {
    static const VexoEmblemTone tone{withAlpha(Qt::white, 0.98), withAlpha(Qt::white, 0.72), true};
    return tone;
}

VexoFlatPaint VexoEmblemTone::primaryAlpha(double alpha) const { return {withAlpha(primaryColor, alpha)}; }
VexoFlatPaint VexoEmblemTone::accentAlpha(double alpha) const { return {withAlpha(accentColor, alpha)}; }

VexoFlatPaint VexoEmblemTone::cutout(double alpha) const {
    // 0.5 becomes 0.575, 0.4 is raised to 0.55 and 0.9 is capped at 1.
    if (isWhiteGlass) return {{}, std::clamp(alpha * 1.15, 0.55, 1.0)};
    return {withAlpha(QColor(0xEE, 0xF1, 0xF7), alpha)};
}

#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/Identity/VexoAppIdentity.h"

class VexoBrandMarkStyle {
public:
    static VexoBrandMarkStyle app(VexoAppIdentity app) { return VexoBrandMarkStyle(app); }
    static VexoBrandMarkStyle currentApp() { return VexoBrandMarkStyle(VexoAppIdentity::current()); }
    static VexoBrandMarkStyle pellandSuite() { return VexoBrandMarkStyle({}); }
    const std::optional<VexoAppIdentity>& emblem() const { return m_app; } // nothing: the suite's own mark

private:
    explicit VexoBrandMarkStyle(std::optional<VexoAppIdentity> app) : m_app(app) {}
    std::optional<VexoAppIdentity> m_app;
};

// The small square logo beside a title: a product's emblem, or the suite's mark.
UI::View VexoBrandMark(double size, const VexoBrandMarkStyle& style);

// The suite's mark, three faces of a cube, on a grid of 64 x 64 units.
namespace VexoBrandMarkGeometry {
constexpr double viewBoxSize = 64;
inline const QList<QPointF> topRightPiece{{32, 4}, {56, 18}, {32, 32}, {8, 18}};
inline const QList<QPointF> leftPiece{{8, 21}, {31, 34}, {31, 60}, {8, 47}};
inline const QList<QPointF> bottomRightPiece{{56, 21}, {33, 34}, {33, 60}, {56, 47}};
inline const QList<QList<QPointF>> allPieces{topRightPiece, leftPiece, bottomRightPiece};
} // namespace VexoBrandMarkGeometry

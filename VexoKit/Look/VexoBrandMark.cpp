/*
 * Shows either a product's emblem or the mark of the whole suite, as the style decides. The
 * suite's mark is drawn from the polygons of VexoBrandMarkGeometry, scaled to the canvas.
 */
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Emblems/VexoAppEmblem.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include <QPainter>

// Silver, with a sheen that runs across the three pieces as one band.
static void drawSuiteMark(QPainter& painter, QSizeF size) {
    const double width = size.width(), height = size.height();
    // Both gradients span the whole mark and not a single piece, so the shading runs on from one
    // piece to the next. The silver goes from top left to bottom right, the sheen from bottom left
    // to top right.
    QLinearGradient silver(0, 0, width, height), sheen(0, height, width, 0);
    silver.setStops({{0, Qt::white}, {0.55, QColor(238, 241, 246)}, {1, QColor(195, 202, 216)}});
    const QColor clear = colorFromHex(0xFFFFFF, 0);
    // The sheen is clear up to 0.3 and from 0.7 on, and strongest halfway.
    sheen.setStops({{0.3, clear}, {0.5, colorFromHex(0xFFFFFF, 0.55)}, {0.7, clear}});
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    for (const auto& piece : VexoBrandMarkGeometry::allPieces) {
        QPolygonF shape;
        for (const auto& point : piece)
            shape.append({point.x() * width / VexoBrandMarkGeometry::viewBoxSize,
                          point.y() * height / VexoBrandMarkGeometry::viewBoxSize});
        painter.setBrush(silver);
        painter.drawPolygon(shape, Qt::WindingFill);
        // The sheen is translucent and needs the silver below it, so each piece is filled twice,
        // in this order.
        painter.setBrush(sheen);
        painter.drawPolygon(shape, Qt::WindingFill);
    }
}

UI::View VexoBrandMark(double size, const VexoBrandMarkStyle& style) {
    if (style.emblem()) return VexoAppEmblem(*style.emblem(), size, false);
    return UI::Canvas(drawSuiteMark).size(size, size);
}

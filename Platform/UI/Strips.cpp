/*
 * Runs the same painting once per band of at most 22 device rows, clipped to that band. The
 * callback may therefore run several times and must draw the same each time.
 */
#include "Platform/UI/Strips.h"

namespace UI {

void paintInStrips(QPainter& painter, const QRectF& area, const QRectF& visible, const std::function<void()>& paint) {
    constexpr int rows = 22;
    const QTransform toPixels = painter.deviceTransform();
    const QRect pixels = toPixels.mapRect(area & visible).toAlignedRect().adjusted(-1, -1, 1, 1);
    // Rotated, a band's bounds would no longer be a band, so it paints in one go.
    if (pixels.height() <= rows || toPixels.isRotating()) return paint();
    const QTransform fromPixels = toPixels.inverted();
    constexpr double hair = 1.0 / 1024; // so that no rounding gives a row to two strips
    for (int top = pixels.top(); top <= pixels.bottom(); top += rows) {
        painter.save();
        painter.setClipRect(fromPixels.mapRect(QRectF(pixels.left(), top + hair, pixels.width(), rows - 2 * hair)),
                            Qt::IntersectClip);
        paint();
        painter.restore();
    }
}

} // namespace UI

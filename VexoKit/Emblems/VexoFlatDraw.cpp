/*
 * Turns shapes into paths and paints them on a painter that already carries the grid. Strokes are
 * first converted to outlines, so they end in fill() like the solid shapes, and paintPath() alone
 * handles the difference between a colour and a cutout. A cutout removes ink that is already
 * there, so the order of calls shapes the picture: what is to be cut must be drawn before.
 */
#include "VexoKit/Emblems/VexoFlatDraw.h"
#include <algorithm>

static void paintPath(QPainter& painter, const QPainterPath& path, const VexoFlatPaint& paint) {
    painter.save();
    // This mode keeps the ink below in proportion to one minus the alpha of the source, so the
    // black does not show: a cutout of 0.55 leaves 45 percent of the ink.
    if (paint.cutout) painter.setCompositionMode(QPainter::CompositionMode_DestinationOut);
    painter.fillPath(path, paint.cutout ? QColor::fromRgbF(0, 0, 0, float(*paint.cutout)) : paint.color);
    painter.restore();
}

QPainterPath VexoFlatDraw::rounded(const QRectF& r, double radius) {
    QPainterPath path;
    // No more than half the shorter side: a box of 10 x 4 with radius 8 gets 2.
    radius = std::min({radius, r.width() / 2, r.height() / 2});
    if (radius > 0)
        path.addRoundedRect(r, radius, radius);
    else
        path.addRect(r);
    return path;
}

void VexoFlatDraw::fill(const QPainterPath& path, const VexoFlatPaint& paint) {
    QPainterPath whole = path;
    // Under a path's default odd-even rule, places where its parts overlap would turn into holes.
    // Stroke outlines can overlap themselves as well.
    whole.setFillRule(Qt::WindingFill);
    paintPath(painter, whole, paint);
}

void VexoFlatDraw::stroke(const QPainterPath& path, double width, const VexoFlatPaint& paint) {
    QPainterPathStroker pen;
    pen.setWidth(width);
    pen.setCapStyle(Qt::RoundCap);
    pen.setJoinStyle(Qt::RoundJoin);
    // The tolerance is in grid units, which are enlarged later: at a side of 8192 pixels one unit
    // is about 120 pixels, and a coarse curve would show its corners.
    pen.setCurveThreshold(0.02);
    fill(pen.createStroke(path), paint);
}

void VexoFlatDraw::frame(const QRectF& r, double radius, double width, const VexoFlatPaint& paint) {
    stroke(rounded(r, radius), width, paint);
}

void VexoFlatDraw::disc(QPointF centre, double radius, const VexoFlatPaint& paint) {
    QPainterPath path;
    path.addEllipse(centre, radius, radius);
    fill(path, paint);
}

void VexoFlatDraw::ring(QPointF centre, double radius, double width, const VexoFlatPaint& paint) {
    QPainterPath path;
    path.addEllipse(centre, radius, radius);
    stroke(path, width, paint);
}

void VexoFlatDraw::arc(QPointF centre, double radius, double from, double to, double width,
                       const VexoFlatPaint& paint) {
    arrow({}, centre, radius, from, to, width, paint);
}

void VexoFlatDraw::arrow(const QList<QPointF>& head, QPointF centre, double radius, double from, double to,
                         double width, const VexoFlatPaint& paint) {
    const QRectF circle(centre - QPointF(radius, radius), QSizeF(radius * 2, radius * 2));
    QPainterPath path; // Qt counts angles against the clock
    // Hence the changed signs: from 0 to 90 starts at the right and sweeps by -90, down to the
    // bottom. Without the move first, arcTo() would draw a line from the path's origin to the
    // start of the arc.
    path.arcMoveTo(circle, -from);
    path.arcTo(circle, -from, from - to);
    path.addPolygon(QPolygonF(head));
    stroke(path, width, paint);
}

void VexoFlatDraw::shape(const QList<QPointF>& corners, const VexoFlatPaint& paint) {
    QPainterPath path;
    path.addPolygon(QPolygonF(corners));
    path.closeSubpath();
    fill(path, paint);
}

void VexoFlatDraw::lines(const QList<QList<QPointF>>& lines, double width, const VexoFlatPaint& paint) {
    QPainterPath path;
    for (const auto& points : lines) path.addPolygon(QPolygonF(points));
    stroke(path, width, paint);
}

void VexoFlatDraw::gapAround(const QRectF& r, double radius, double gap) {
    // With a gap of 2, a box of 20 x 10 clears 24 x 14. The cut is complete, so it has to come
    // before the shape that is to stand there.
    if (tone.isWhiteGlass) box(r.adjusted(-gap, -gap, gap, gap), radius + gap / 2, {{}, 1.0});
}

void VexoFlatDraw::gapAround(QPointF centre, double radius, double gap) {
    if (tone.isWhiteGlass) disc(centre, radius + gap, {{}, 1.0});
}

void VexoFlatDraw::displayFrame() {
    box({21, 25, 58, 39}, 8.5, tone.soft());
    frame({21, 25, 58, 39}, 8.5, 3, tone.primary());
    box({38, 70, 24, 4.6}, 2.3, tone.primaryAlpha(0.82));
}

void VexoFlatDraw::foldedSheet() {
    QPainterPath sheet({33, 22});
    sheet.lineTo(56, 22);
    sheet.lineTo(73, 39);
    sheet.lineTo(73, 72);
    sheet.cubicTo({73, 75.3}, {70.3, 78}, {67, 78});
    sheet.lineTo(33, 78);
    sheet.cubicTo({29.7, 78}, {27, 75.3}, {27, 72});
    sheet.lineTo(27, 28);
    sheet.cubicTo({27, 24.7}, {29.7, 22}, {33, 22});
    fill(sheet, tone.primary());
    // Lies on the sheet, along its slanted corner, so the sheet must be painted first for the
    // cutout to have ink to thin.
    QPainterPath fold({56, 22});
    fold.lineTo(56, 34);
    fold.cubicTo({56, 36.8}, {58.2, 39}, {61, 39});
    fold.lineTo(73, 39);
    fill(fold, tone.isWhiteGlass ? VexoFlatPaint{{}, 0.55} : tone.accent());
}

void VexoFlatDraw::splitShield() {
    // The inner edges stand at 48.7 and 51.3, which leaves a gap of 2.6 units without any cutting.
    // Both halves mirror each other about 50, so a change to one needs its counterpart in the
    // other.
    QPainterPath left({48.7, 23}), right({51.3, 23});
    left.lineTo(27, 31.4);
    left.cubicTo({27, 49.4}, {33.8, 65.4}, {48.7, 76});
    right.lineTo(73, 31.4);
    right.cubicTo({73, 49.4}, {66.2, 65.4}, {51.3, 76});
    fill(left, tone.primary());
    fill(right, tone.mid());
}

QPainterPath VexoFlatDraw::shieldOutline() {
    QPainterPath path({50, 22.5});
    path.lineTo(73, 31.2);
    path.cubicTo({73, 49.6}, {65.8, 65.8}, {50, 76.5});
    path.cubicTo({34.2, 65.8}, {27, 49.6}, {27, 31.2});
    path.closeSubpath();
    return path;
}

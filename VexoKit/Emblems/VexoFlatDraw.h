#pragma once
#include "VexoKit/Emblems/VexoEmblemTone.h"
#include <QList>
#include <QPainter>
#include <QPainterPath>

// Draws the shapes of an emblem on a grid of 100 x 100 units, the artwork between 20 and 80. Every shape keeps its
// paint to itself: the painter is left as it was found. Caps and joins are round, angles are degrees, clockwise from
// the right.
class VexoFlatDraw {
public:
    VexoFlatDraw(QPainter& painter, const VexoEmblemTone& tone) : painter(painter), tone(tone) {}
    QPainter& painter;
    const VexoEmblemTone& tone;

    void fill(const QPainterPath& path, const VexoFlatPaint& paint);
    void stroke(const QPainterPath& path, double width, const VexoFlatPaint& paint);

    void box(const QRectF& r, double radius, const VexoFlatPaint& paint) { fill(rounded(r, radius), paint); }
    void frame(const QRectF& r, double radius, double width, const VexoFlatPaint& paint);
    void disc(QPointF centre, double radius, const VexoFlatPaint& paint);
    void ring(QPointF centre, double radius, double width, const VexoFlatPaint& paint);
    void arc(QPointF centre, double radius, double from, double to, double width, const VexoFlatPaint& paint);
    void arrow(const QList<QPointF>& head, QPointF centre, double radius, double from, double to, double width,
               const VexoFlatPaint& paint); // an arc with a head
    void shape(const QList<QPointF>& corners, const VexoFlatPaint& paint);
    void line(const QList<QPointF>& points, double width, const VexoFlatPaint& paint) { lines({points}, width, paint); }
    // As one shape, so that a translucent paint does not show where they meet.
    void lines(const QList<QList<QPointF>>& lines, double width, const VexoFlatPaint& paint);

    // Cuts back what lies beneath a shape that comes next, so that a gap parts them. Flat light covers instead.
    void gapAround(const QRectF& r, double radius, double gap = 2);
    void gapAround(QPointF centre, double radius, double gap = 2);

    // Shapes that several emblems share.
    void displayFrame(); // a screen on a stand
    void foldedSheet();  // a page with a folded corner
    void splitShield();  // a shield in two halves
    void shield() { fill(shieldOutline(), tone.primary()); }
    static QPainterPath shieldOutline();

    static QPainterPath rounded(const QRectF& r, double radius);
};

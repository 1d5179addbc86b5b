#pragma once
#include "Platform/UI/View.h"
#include <QPainterPath>

namespace UI {

struct Line {
    double width = 1;
    QList<double> dashes; // lengths of dash and gap, in pixels
    Qt::PenCapStyle ends = Qt::FlatCap;
    bool operator==(const Line&) const = default;
};

// Fills the room it is offered. Without a fill and a line it is filled with the foreground.
class Shape : public View {
public:
    Shape fill(const Fill& fill) const;
    Shape stroke(const Fill& fill, const Line& line = {}) const; // centred on the edge
    Shape border(const Fill& fill, const Line& line = {}) const; // inside the edge
    Shape stroke(const Fill& fill, double width) const { return stroke(fill, Line{width}); }
    Shape border(const Fill& fill, double width) const { return border(fill, Line{width}); }
    QPainterPath path(const QRectF& bounds) const;

private:
    using View::View;
    friend struct ShapeNode;
};

Shape Rectangle();
Shape Rounded(double radius); // with corners that start softly
Shape Capsule();
Shape Circle();
Shape Arc(double from, double to); // degrees, clockwise from the top

} // namespace UI

/*
 * Describes shapes as nodes and paints them. Each change to a Shape copies its node and edits the
 * copy, so other holders of the old one see no difference. ShapeElement repaints when the look or
 * the inherited foreground changes; it fills first and strokes on top, both in strips, along the
 * path that the node computes for the frame.
 */
#include "Platform/UI/Shape.h"
#include "Platform/UI/Strips.h"
#include <cmath>

namespace UI {

struct ShapeNode : NodeOf<class ShapeElement> {
    enum Kind { Rectangle, Rounded, Capsule, Circle, Arc } kind = Rectangle;
    double radius = 0, from = 0, to = 0;
    std::optional<Fill> fill, stroke;
    Line line;
    bool inside = false;

    static Shape of(Kind kind, double radius = 0, double from = 0, double to = 0) {
        auto node = std::make_shared<ShapeNode>();
        node->kind = kind;
        node->radius = radius;
        node->from = from;
        node->to = to;
        return Shape(NodePtr(std::move(node)));
    }
    // The cast relies on the Shape holding a ShapeNode, as those from of() and changed() do.
    static const ShapeNode& in(const Shape& shape) { return static_cast<const ShapeNode&>(*shape.node()); }
    template<class F> static Shape changed(const Shape& shape, F&& edit) {
        auto node = std::make_shared<ShapeNode>(in(shape));
        edit(*node);
        return Shape(NodePtr(std::move(node)));
    }
    // A new field that affects the drawing must be compared here too, or its change brings no
    // repaint.
    bool looksLike(const ShapeNode& o) const {
        return kind == o.kind && radius == o.radius && from == o.from && to == o.to && fill == o.fill &&
               stroke == o.stroke && line == o.line && inside == o.inside;
    }
    QPainterPath path(const QRectF& bounds) const;
};

// A corner that begins before a circle's would, so that the edge bends without a jolt, and meets the circle's middle.
static QPainterPath softCorners(const QRectF& r, double radius) {
    const double half = std::min(r.width(), r.height()) / 2;
    radius = std::min(radius, half);
    QPainterPath path;
    if (radius <= 0) {
        path.addRect(r);
        return path;
    }
    // Limited to half the shorter side, so that two corners on one edge don't overlap.
    const double start = std::min(radius * 1.35, half);
    // The middle of the curve lies (start + 3 * bend) / 8 from each edge, and a circle's lies
    // radius * (1 - √½) from it; this solves for bend. Radius 10 gives start 13.5 and bend 3.31,
    // and so 2.93 for both.
    const double bend = (8 * radius * (1 - M_SQRT1_2) - start) / 3;
    path.moveTo(r.left() + start, r.top());
    path.lineTo(r.right() - start, r.top());
    path.cubicTo(r.right() - bend, r.top(), r.right(), r.top() + bend, r.right(), r.top() + start);
    path.lineTo(r.right(), r.bottom() - start);
    path.cubicTo(r.right(), r.bottom() - bend, r.right() - bend, r.bottom(), r.right() - start, r.bottom());
    path.lineTo(r.left() + start, r.bottom());
    path.cubicTo(r.left() + bend, r.bottom(), r.left(), r.bottom() - bend, r.left(), r.bottom() - start);
    path.lineTo(r.left(), r.top() + start);
    path.cubicTo(r.left(), r.top() + bend, r.left() + bend, r.top(), r.left() + start, r.top());
    path.closeSubpath();
    return path;
}

QPainterPath ShapeNode::path(const QRectF& r) const {
    QPainterPath path;
    const double side = std::min(r.width(), r.height());
    // The largest centred square, so circles and arcs stay round in an oblong frame.
    const QRectF square(r.center() - QPointF(side / 2, side / 2), QSizeF(side, side));
    switch (kind) {
    case Rectangle: path.addRect(r); break;
    case Rounded: return softCorners(r, radius);
    case Capsule: path.addRoundedRect(r, side / 2, side / 2); break;
    case Circle: path.addEllipse(square); break;
    case Arc:
        // Qt counts degrees anticlockwise from the right, these go clockwise from the top. From 0
        // to 90 starts at Qt's 90 and sweeps by -90, ending at the right.
        path.arcMoveTo(square, 90 - from);
        path.arcTo(square, 90 - from, from - to);
        break;
    }
    return path;
}

class ShapeElement : public ElementOf<ShapeNode> {
    void update(const ShapeNode* before) override {
        const Fill ink = environment().foreground;
        // The foreground isn't part of the node, so it is compared separately; paint() uses it
        // where no fill is set.
        if (!before || !node().looksLike(*before) || ink != m_ink) repaint();
        m_ink = ink;
    }
    Size fit(Proposal offer) override {
        Size size(offer.width.value_or(10), offer.height.value_or(10));
        // Offered 40 by 20, a circle takes 20 by 20.
        if (node().kind == ShapeNode::Circle) size = QSizeF(1, 1) * std::min(size.width(), size.height());
        return size;
    }
    void paint(QPainter& painter) override {
        const auto& n = node();
        // A shape with only a stroke stays hollow; one with neither gets the foreground.
        if (n.fill || !n.stroke) {
            const QBrush brush = n.fill.value_or(m_ink).brush(frame());
            if (n.kind == ShapeNode::Rectangle)
                paintInStrips(painter, frame(), visible(), [&] { painter.fillRect(frame(), brush); });
            else {
                const QPainterPath path = n.path(frame());
                paintInStrips(painter, path.controlPointRect(), visible(), [&] { painter.fillPath(path, brush); });
            }
        }
        // Qt draws a pen of width 0 as a hairline, and the dashes below are divided by the width.
        if (n.stroke && n.line.width > 0) {
            // A border of 4 moves the path in by 2, so its outer side meets the frame. A radius of
            // 12 becomes 10 to keep the outer corner's curve.
            const double in = n.inside ? n.line.width / 2 : 0;
            ShapeNode edge = n;
            edge.radius = std::max(0.0, n.radius - in);
            QPen pen(n.stroke->brush(frame()), n.line.width, Qt::SolidLine, n.line.ends, Qt::MiterJoin);
            if (!n.line.dashes.isEmpty()) {
                QList<double> pattern;
                // Qt measures dashes in pen widths: 6 and 3 pixels at width 2 become 3 and 1.5.
                for (double length : n.line.dashes) pattern << length / n.line.width;
                pen.setDashPattern(pattern);
            }
            const QPainterPath path = edge.path(frame().adjusted(in, in, -in, -in));
            const double reach = 2 * n.line.width; // of a pointed corner
            paintInStrips(painter, path.controlPointRect().adjusted(-reach, -reach, reach, reach), visible(),
                          [&] { painter.strokePath(path, pen); });
        }
    }
    Fill m_ink;
};

Shape Shape::fill(const Fill& fill) const {
    return ShapeNode::changed(*this, [&](ShapeNode& n) { n.fill = fill; });
}
Shape Shape::stroke(const Fill& fill, const Line& line) const {
    return ShapeNode::changed(*this, [&](ShapeNode& n) {
        n.stroke = fill;
        n.line = line;
        n.inside = false;
    });
}
Shape Shape::border(const Fill& fill, const Line& line) const {
    return ShapeNode::changed(*this, [&](ShapeNode& n) {
        n.stroke = fill;
        n.line = line;
        n.inside = true;
    });
}
QPainterPath Shape::path(const QRectF& bounds) const { return ShapeNode::in(*this).path(bounds); }

Shape Rectangle() { return ShapeNode::of(ShapeNode::Rectangle); }
Shape Rounded(double radius) { return ShapeNode::of(ShapeNode::Rounded, radius); }
Shape Capsule() { return ShapeNode::of(ShapeNode::Capsule); }
Shape Circle() { return ShapeNode::of(ShapeNode::Circle); }
Shape Arc(double from, double to) { return ShapeNode::of(ShapeNode::Arc, 0, from, to); }

} // namespace UI

/*
 * Draws an arrow as a line of three points around a centre. drawChevron does the painting for any
 * QPainter, and the Chevron view calls it with the middle of its frame and the inherited
 * foreground colour.
 */
#include "Platform/UI/Controls/Chevron.h"
#include "Platform/UI/Element.h"

namespace UI {

void drawChevron(QPainter& painter, QPointF centre, double width, Qt::ArrowType way, const QColor& color) {
    // The arrow is half as deep as it is wide: a width of 8 gives half 4 and rise 2, so down runs
    // (-4,-2), (0,2), (4,-2).
    const double half = width / 2, rise = width / 4;
    QPolygonF line;
    switch (way) {
    case Qt::UpArrow: line = {{-half, rise}, {0, -rise}, {half, rise}}; break;
    case Qt::LeftArrow: line = {{rise, -half}, {-rise, 0}, {rise, half}}; break;
    case Qt::RightArrow: line = {{-rise, -half}, {rise, 0}, {-rise, half}}; break;
    default: line = {{-half, -rise}, {0, rise}, {half, -rise}}; break;
    }
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(Qt::NoBrush);
    // The line thins with the arrow, but not below 1.3: width 7 gives about 1.52, width 5 would
    // give 1.09.
    painter.setPen(QPen(color, std::max(1.3, width / 4.6), Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolyline(line.translated(centre));
    painter.restore();
}

struct ChevronNode : NodeOf<class ChevronElement> {
    Qt::ArrowType way = Qt::DownArrow;
    double width = 7;
};

class ChevronElement : public ElementOf<ChevronNode> {
public:
    void update(const ChevronNode*) override { repaint(); }
    // A square, so turning the arrow doesn't move its neighbours; the extra 3 makes room for the
    // thickness of the line.
    Size fit(Proposal) override { return {node().width + 3, node().width + 3}; }
    void paint(QPainter& painter) override {
        drawChevron(painter, frame().center(), node().width, node().way, environment().foreground.color());
    }
};

View Chevron(Qt::ArrowType way, double width) {
    return make<ChevronNode>([&](ChevronNode& n) {
        n.way = way;
        n.width = width;
    });
}

} // namespace UI

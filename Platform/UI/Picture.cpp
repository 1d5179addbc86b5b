/*
 * Shows bitmaps, free drawing, content built for the room it gets, and ordinary Qt widgets as
 * views. Each view function stores its values in a node, and the node's element reads them back
 * when it is updated, measured and painted. An offer may lack a width or height, and fit() then
 * fills it in. Sized can't ask its content for a size, because that is built only in arrange(),
 * once the room is known.
 */
#include "Platform/UI/View.h"
#include <cmath>

namespace UI {

// ---------------------------------------------------------------------------------------------- pictures
struct PictureNode : NodeOf<class PictureElement> {
    QPixmap pixmap;
    Qt::AspectRatioMode fit = Qt::KeepAspectRatio;
    bool smooth = true;
};
class PictureElement : public ElementOf<PictureNode> {
    void update(const PictureNode* before) override {
        // Copies of a pixmap share their cache key, so a rebuild with the same picture costs no
        // repaint.
        if (!before || before->pixmap.cacheKey() != node().pixmap.cacheKey() || before->fit != node().fit) repaint();
    }
    Size fit(Proposal offer) override {
        const Size ideal = node().pixmap.deviceIndependentSize();
        const auto finite = [](std::optional<double> length) { return length && !std::isinf(*length); };
        if (!finite(offer.width) && !finite(offer.height)) return ideal;
        // A missing or infinite length becomes 1e7, so that the other one decides: a 200 by 100
        // picture offered only a width of 100 becomes 100 by 50.
        if (node().fit == Qt::KeepAspectRatio || !finite(offer.width) || !finite(offer.height))
            return ideal.scaled(finite(offer.width) ? *offer.width : 1e7, finite(offer.height) ? *offer.height : 1e7,
                                Qt::KeepAspectRatio);
        return {*offer.width, *offer.height};
    }
    void paint(QPainter& painter) override {
        const auto& pixmap = node().pixmap;
        if (pixmap.isNull()) return;
        // To fill the room, what stands out is cut off on both sides.
        QRectF source(pixmap.rect());
        if (node().fit == Qt::KeepAspectRatioByExpanding) {
            const QPointF middle = source.center();
            // The largest piece of the frame's shape that fits into the pixmap: for a square frame
            // and 400 by 200 pixels, the middle 200 by 200.
            source.setSize(frame().size().scaled(source.size(), Qt::KeepAspectRatio));
            source.moveCenter(middle);
        }
        painter.setRenderHint(QPainter::SmoothPixmapTransform, node().smooth);
        painter.drawPixmap(frame(), pixmap, source);
        // Root::paint turns this hint on once for the whole tree, so a picture without smoothing
        // must not leave it off for the views after it.
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
    }
};
View Picture(const QPixmap& pixmap, Qt::AspectRatioMode fit, bool smooth) {
    return make<PictureNode>([&](PictureNode& n) {
        n.pixmap = pixmap;
        n.fit = fit;
        n.smooth = smooth;
    });
}

// ---------------------------------------------------------------------------------------------- canvas
struct CanvasNode : NodeOf<class CanvasElement> {
    std::function<void(QPainter&, QSizeF)> paint;
};
class CanvasElement : public ElementOf<CanvasNode> {
    void update(const CanvasNode*) override { repaint(); }
    Size fit(Proposal offer) override { return {offer.width.value_or(10), offer.height.value_or(10)}; }
    void paint(QPainter& painter) override {
        painter.save();
        painter.translate(frame().topLeft());
        node().paint(painter, frame().size());
        painter.restore();
    }
};
View Canvas(std::function<void(QPainter&, QSizeF)> paint) {
    return make<CanvasNode>([&](CanvasNode& n) { n.paint = std::move(paint); });
}

// ---------------------------------------------------------------------------------------------- sized
struct SizedNode : NodeOf<class SizedElement> {
    std::function<View(QSizeF)> build;
};
class SizedElement : public ElementOf<SizedNode> {
    // Empty differs from every size, so the next arrange() builds again even if the room is the
    // same.
    void update(const SizedNode*) override { m_built = {}; }
    Size fit(Proposal offer) override { return {offer.width.value_or(10), offer.height.value_or(10)}; }
    void arrange() override {
        const Size room = frame().size();
        if (std::exchange(m_built, room) != room)
            setChild(Component([build = node().build, room] { return build(room); }).node());
        // There is a child by now: m_built starts empty, so the first arrange() has set one.
        put(*children().front(), {{0, 0}, children().front()->measure({room.width(), room.height()})},
            {room.width(), room.height()});
    }
    std::optional<Size> m_built;
};
View Sized(std::function<View(QSizeF)> build) {
    return make<SizedNode>([&](SizedNode& n) { n.build = std::move(build); });
}

// ---------------------------------------------------------------------------------------------- embedded
struct EmbeddedNode : NodeOf<class EmbeddedElement> {
    std::function<QWidget*()> make;
};
class EmbeddedElement : public ElementOf<EmbeddedNode> {
    void update(const EmbeddedNode* before) override {
        // Runs once per element: a later node's function isn't called, and the widget stays with
        // its state.
        if (!before) setWidget(node().make());
    }
    Size fit(Proposal offer) override {
        const Size ideal = widget()->sizeHint();
        return {offer.width.value_or(ideal.width()), offer.height.value_or(ideal.height())};
    }
    void paint(QPainter& painter) override {
        // Root::adopt leaves an opaque widget to its own paint events; painting it here too would
        // draw it twice.
        if (!widget()->testAttribute(Qt::WA_OpaquePaintEvent)) paintWidget(painter);
    }
};
View Embedded(std::function<QWidget*()> make) {
    return UI::make<EmbeddedNode>([&](EmbeddedNode& n) { n.make = std::move(make); });
}

} // namespace UI

/*
 * Implements the modifiers of View: each call returns a new view whose node surrounds the old one,
 * and the node's element changes one aspect of its content. Some edit the environment handed down,
 * some change the offered room, the place or the layers, and some change the painting. Those that
 * change the offer do so in a helper, `inner`, which fit and arrange must both use, or the content
 * would be placed under another offer than it was measured with. Effects leave measuring alone and
 * act in paint.
 */
#include "Platform/UI/Shape.h"
#include "Platform/UI/Wrap.h"
#include <cmath>

namespace UI {

// ---------------------------------------------------------------------------------------------- key, environment
struct KeyNode : Wraps<class KeyElement> {};
class KeyElement : public UnseenWrapperOf<KeyNode> {};
View View::key(const QString& key) const {
    return wrap<KeyNode>(*this, [&](KeyNode& n) { n.key = key; });
}

struct EnvironmentNode : Wraps<class EnvironmentElement> {
    // Applied in this order, so the innermost edit has the last word: font(12).font(20) runs 20
    // first, then 12, and the size is 12.
    std::vector<std::function<void(Environment&)>> edits; // the outermost first
};
class EnvironmentElement : public UnseenWrapperOf<EnvironmentNode> {
    void update(const EnvironmentNode*) override {
        // The edits act on the environment made for the child; this element's own is not what they
        // change.
        setChild(node().child, childEnvironment([&](Environment& e) {
                     for (auto& edit : node().edits) edit(e);
                 }));
    }
};
View View::environment(std::function<void(Environment&)> edit) const {
    return make<EnvironmentNode>([&](EnvironmentNode& n) {
        n.edits.push_back(std::move(edit));
        n.child = m_node;
        // A chain of them is one element.
        if (const auto* inner = dynamic_cast<const EnvironmentNode*>(m_node.get())) {
            // Skips the inner node and takes over its edits behind the new one, which keeps the
            // outermost first. The inner node itself stays unchanged, as other views may hold it.
            n.child = inner->child;
            n.edits.insert(n.edits.end(), inner->edits.begin(), inner->edits.end());
        }
    });
}

View View::foreground(const Fill& fill) const {
    return environment([=](Environment& e) { e.foreground = fill; });
}
View View::tint(const QColor& color) const {
    return environment([=](Environment& e) { e.tint = color; });
}
View View::font(double size) const {
    return environment([=](Environment& e) {
        e.font.size = size;
        e.font.sized = true;
    });
}
View View::font(double size, QFont::Weight weight) const {
    return environment([=](Environment& e) {
        e.font.size = size;
        e.font.sized = true;
        e.font.chosen = weight;
    });
}
View View::font(TextStyle style) const {
    return environment([font = Font::style(style)](Environment& e) {
        e.font.size = font.size;
        e.font.sized = true;
        // A style writes `weight` while an explicit weight writes `chosen`, so neither overwrites
        // the other, whatever their order.
        e.font.weight = font.weight;
    });
}
View View::font(TextStyle style, QFont::Weight weight) const { return this->weight(weight).font(style); }
View View::weight(QFont::Weight weight) const {
    return environment([=](Environment& e) { e.font.chosen = weight; });
}
View View::monospaced() const {
    return environment([](Environment& e) { e.font.monospaced = true; });
}
View View::monospacedDigits() const {
    return environment([](Environment& e) { e.font.monospacedDigits = true; });
}
View View::lineLimit(int lines) const {
    return environment([=](Environment& e) { e.lineLimit = lines; });
}
View View::truncation(Qt::TextElideMode mode) const {
    return environment([=](Environment& e) { e.truncation = mode; });
}
View View::shrinking(double smallestScale) const {
    return environment([=](Environment& e) { e.smallestScale = smallestScale; });
}
View View::textAlign(Qt::Alignment align) const {
    return environment([=](Environment& e) { e.textAlign = align; });
}
View View::disabled(bool disabled) const {
    // Can switch off but not on again: disabled(false) inside disabled(true) stays disabled.
    return environment([=](Environment& e) { e.enabled = e.enabled && !disabled; });
}
View View::passThrough() const {
    return environment([](Environment& e) { e.passThrough = true; });
}
View View::mirrored(bool mirrored) const {
    return environment([=](Environment& e) { e.mirrored = mirrored; });
}

// ---------------------------------------------------------------------------------------------- room
static std::optional<double> less(std::optional<double> length, double by) {
    return length ? std::optional(std::max(0.0, *length - by)) : length;
}

struct PaddingNode : Wraps<class PaddingElement> {
    Edges edges;
};
// Offers the content what the edges leave and adds them to its answer. With 8 on both sides, an
// offer of 100 becomes 84; content that answers 60 makes 76, and arrange places it from 8 to 68.
class PaddingElement : public WrapperOf<PaddingNode> {
    Proposal inner(const Proposal& offer) const {
        const auto& e = node().edges;
        return {less(offer.width, e.leading + e.trailing), less(offer.height, e.top + e.bottom)};
    }
    Size fit(Proposal offer) override {
        const auto& e = node().edges;
        return content().measure(inner(offer)) + Size(e.leading + e.trailing, e.top + e.bottom);
    }
    void arrange() override {
        const auto& e = node().edges;
        const QRectF all({0, 0}, frame().size());
        put(content(), all.adjusted(e.leading, e.top, -e.trailing, -e.bottom), inner(offer()));
    }
    double baseline(Size size) override {
        const auto& e = node().edges;
        // The size includes the edges, so they come off before the content is asked; its baseline
        // then moves down by the top edge.
        return e.top + content().baseline(size - Size(e.leading + e.trailing, e.top + e.bottom));
    }
};
View View::padding(Edges edges) const {
    return wrap<PaddingNode>(*this, [&](PaddingNode& n) { n.edges = edges; });
}

// Where `inner` starts within `outer`; without a matching flag an axis is centred. Room may be
// negative: 140 centred in 100 starts at -20 and hangs over equally on both sides.
static QPointF corner(Size outer, Size inner, Qt::Alignment align) {
    const auto start = [](double room, bool first, bool last) { return first ? 0 : last ? room : room / 2; };
    return {start(outer.width() - inner.width(), align & Leading, align & Trailing),
            start(outer.height() - inner.height(), align & Top, align & Bottom)};
}

struct FrameNode : Wraps<class FrameElement> {
    Frame frame;
};
class FrameElement : public WrapperOf<FrameNode> {
    // The rules of a frame along one axis, used alike for width and height. `inner` is what the
    // content is offered, `outer` what the frame answers once the content's length is known.
    struct Limits {
        std::optional<double> fixed, least, ideal, most;
        std::optional<double> inner(std::optional<double> offer) const {
            if (fixed) return fixed;
            // The ideal stands in for a missing offer alone. The minimum is applied after the
            // maximum, so it wins if the two contradict each other.
            if (!offer) offer = ideal;
            if (offer && most) offer = std::min(*offer, *most);
            if (offer && least) offer = std::max(*offer, *least);
            return offer;
        }
        double outer(std::optional<double> offer, double content) const {
            if (fixed) return *fixed;
            // With nothing set on this axis the frame is as long as its content.
            if (!least && !most && !ideal) return content;
            // Without a minimum, the content's length, capped by the maximum, is the lower bound.
            // With a maximum of 300 and content of 120, an offer of 500 gives 300, one of 80 gives
            // 120, and none gives 120.
            const double low = least.value_or(std::min(content, most.value_or(content)));
            // std::clamp needs low <= high. A minimum of 100 around content of 80 would otherwise
            // give 100 and 80.
            const double high = std::max(low, most.value_or(content));
            return std::clamp(offer.value_or(ideal.value_or(content)), low, high);
        }
    };
    Limits across() const {
        const auto& f = node().frame;
        return {f.width, f.minWidth, f.idealWidth, f.maxWidth};
    }
    Limits down() const {
        const auto& f = node().frame;
        return {f.height, f.minHeight, f.idealHeight, f.maxHeight};
    }
    Proposal inner(const Proposal& offer) const { return {across().inner(offer.width), down().inner(offer.height)}; }
    Size fit(Proposal offer) override {
        // With both lengths fixed the content has no influence, so it isn't measured here.
        if (node().frame.width && node().frame.height) return {*node().frame.width, *node().frame.height};
        const Size size = content().measure(inner(offer));
        return {across().outer(offer.width, size.width()), down().outer(offer.height, size.height())};
    }
    void arrange() override {
        Size size = content().measure(inner(offer()));
        // Stretching content gets the frame's full width, if that is more than it asked for.
        if (content().stretches()) size.setWidth(std::max(size.width(), frame().width()));
        put(content(), {corner(frame().size(), size, node().frame.align), size}, inner(offer()));
    }
    double baseline(Size size) override {
        // Measures the content again, with the frame's size as the offer, and aligns it as arrange
        // does, since the baseline depends on where the content ends up.
        const Size inside = content().measure(inner({size.width(), size.height()}));
        return corner(size, inside, node().frame.align).y() + content().baseline(inside);
    }
    // Whatever the content says, stretching ends at the frame; arrange passes the width on.
    bool stretches() const override { return false; }
};
View View::frame(const Frame& frame) const {
    return wrap<FrameNode>(*this, [&](FrameNode& n) { n.frame = frame; });
}

struct ShareNode : Wraps<class ShareElement> {
    double fraction = 1;
};
// Takes a part of the offered width and reports that part even if the content is narrower: a
// quarter of 300 is 75. Without an offered width the content's own counts.
class ShareElement : public WrapperOf<ShareNode> {
    Proposal inner(Proposal offer) const {
        if (offer.width) *offer.width *= std::clamp(node().fraction, 0.0, 1.0);
        return offer;
    }
    Size fit(Proposal offer) override {
        const Size size = content().measure(inner(offer));
        return {inner(offer).width.value_or(size.width()), size.height()};
    }
    // Starts from offer(), not from the frame, which is already reduced; the fraction would
    // otherwise apply twice.
    void arrange() override { put(content(), QRectF({0, 0}, frame().size()), inner(offer())); }
};
View View::widthShare(double fraction) const {
    return wrap<ShareNode>(*this, [&](ShareNode& n) { n.fraction = fraction; });
}

struct FixedNode : Wraps<class FixedElement> {
    bool horizontal = true, vertical = true;
};
// Withdraws the offer on the chosen axes, so the content answers with the size it takes unasked,
// even if that exceeds the room.
class FixedElement : public WrapperOf<FixedNode> {
    Proposal inner(Proposal offer) const {
        if (node().horizontal) offer.width.reset();
        if (node().vertical) offer.height.reset();
        return offer;
    }
    Size fit(Proposal offer) override { return content().measure(inner(offer)); }
    void arrange() override { put(content(), QRectF({0, 0}, frame().size()), inner(offer())); }
    // Width that is fixed to the content can't stretch as well.
    bool stretches() const override { return !node().horizontal && content().stretches(); }
};
View View::fixedSize(bool horizontal, bool vertical) const {
    return wrap<FixedNode>(*this, [&](FixedNode& n) {
        n.horizontal = horizontal;
        n.vertical = vertical;
    });
}

struct PriorityNode : Wraps<class PriorityElement> {
    double value = 0;
};
class PriorityElement : public WrapperOf<PriorityNode> {
    double priority() const override { return node().value; }
};
View View::priority(double priority) const {
    return wrap<PriorityNode>(*this, [&](PriorityNode& n) { n.value = priority; });
}

struct OffsetNode : Wraps<class OffsetElement> {
    QPointF by;
};
// Moves the content at placing time alone. The size answered doesn't include the shift, so
// neighbours are laid out as if nothing had moved.
class OffsetElement : public WrapperOf<OffsetNode> {
    void arrange() override { put(content(), QRectF(node().by, frame().size()), offer()); }
};
View View::offset(double x, double y) const {
    return wrap<OffsetNode>(*this, [&](OffsetNode& n) { n.by = {x, y}; });
}

// ---------------------------------------------------------------------------------------------- behind and above
struct LayeredNode : Wraps<class LayeredElement> {
    NodePtr other;
    bool above = false;
    Qt::Alignment align;
};
// Two children, of which the later lies above. `content` alone decides size, baseline, priority
// and absence; `other` adapts to the frame that results.
class LayeredElement : public ElementOf<LayeredNode> {
    void update(const LayeredNode*) override {
        const auto& n = node();
        if (n.above)
            setChildren({n.child, n.other});
        else
            setChildren({n.other, n.child});
    }
    // The positions must match the order chosen in update.
    Element& content() const { return *children()[node().above ? 0 : 1]; }
    Element& other() const { return *children()[node().above ? 1 : 0]; }
    Size fit(Proposal offer) override { return content().measure(offer); }
    void arrange() override {
        put(content(), QRectF({0, 0}, frame().size()), offer());
        // The other layer is offered the final frame but may answer differently. In a frame of 100
        // x 40, a 20 x 20 badge aligned to Top and Trailing stands at 80, 0; a larger one hangs
        // over.
        const Proposal all{frame().width(), frame().height()};
        const Size size = other().measure(all);
        put(other(), {corner(frame().size(), size, node().align), size}, all);
    }
    double priority() const override { return content().priority(); }
    bool stretches() const override { return content().stretches(); }
    double baseline(Size size) override { return content().baseline(size); }
    bool isAbsent() const override { return content().isAbsent(); }
};
View View::background(const View& view, Qt::Alignment align) const {
    return wrap<LayeredNode>(*this, [&](LayeredNode& n) {
        n.other = view.node();
        n.align = align;
    });
}
View View::overlay(const View& view, Qt::Alignment align) const {
    return wrap<LayeredNode>(*this, [&](LayeredNode& n) {
        n.other = view.node();
        n.above = true;
        n.align = align;
    });
}

// ---------------------------------------------------------------------------------------------- effects
struct EffectNode : Wraps<class EffectElement> {
    double opacity = 1, scale = 1, rotation = 0;
    std::optional<Shape> clip;
};
class EffectElement : public WrapperOf<EffectNode> {
    void update(const EffectNode* before) override {
        WrapperOf::update(before);
        const auto& n = node();
        // A clip counts as a change on each update, because shapes aren't compared.
        if (!before || n.clip || n.opacity != before->opacity || n.scale != before->scale ||
            n.rotation != before->rotation)
            repaint();
    }
    // Turns and scales about the middle of the frame. For a point the last call acts first: with a
    // frame from 0 to 100 and scale 2, x = 100 becomes 50, then 100, then 150.
    QTransform transform() const {
        const QPointF middle = frame().center();
        QTransform transform;
        transform.translate(middle.x(), middle.y());
        transform.rotate(node().rotation);
        transform.scale(node().scale, node().scale);
        transform.translate(-middle.x(), -middle.y());
        return transform;
    }
    void paint(QPainter& painter) override {
        const auto& n = node();
        // A scale of 0 would also leave a transform without an inverse, which is needed below.
        if (n.opacity <= 0 || n.scale <= 0) return;
        painter.save();
        // Multiplied, so nested effects add up: 0.5 within 0.5 paints at 0.25.
        painter.setOpacity(painter.opacity() * n.opacity);
        // Set before the transform, so the clip keeps to the frame as laid out and doesn't turn or
        // grow with the content.
        if (n.clip) painter.setClipPath(n.clip->path(frame()), Qt::IntersectClip);
        const QTransform transform = this->transform();
        painter.setTransform(transform, true);
        // Children compare against untransformed coordinates, so the visible area is mapped back.
        // At scale 0.5 about 50, a visible 0 to 100 covers -50 to 150 of the content.
        paintChildren(painter, transform.inverted().mapRect(visible()));
        painter.restore();
    }
    // The opposite direction: the upright rectangle around what the content covers once
    // transformed.
    QRectF painted(const QRectF& inside) override { return transform().mapRect(inside); }
};
template<class F> static View effect(const View& view, F&& fill) { return wrap<EffectNode>(view, fill); }
View View::clip() const { return clip(Rectangle()); }
View View::clip(const Shape& shape) const {
    return effect(*this, [&](EffectNode& n) { n.clip = shape; });
}
View View::opacity(double opacity) const {
    return effect(*this, [&](EffectNode& n) { n.opacity = opacity; });
}
View View::scale(double factor) const {
    return effect(*this, [&](EffectNode& n) { n.scale = factor; });
}
View View::rotation(double degrees) const {
    return effect(*this, [&](EffectNode& n) { n.rotation = degrees; });
}

} // namespace UI

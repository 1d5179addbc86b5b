/*
 * Shows content through a clipping viewport widget, with thin bars laid over it. Wheel, keys,
 * bars, glides and jumps to a row all end in scrollTo(), which rounds the offset, lets
 * moveContent() clamp it and place the children, then has the registered lists build their rows.
 * Layout comes in through arrange(), which measures the content before the same placing. The
 * content is the first child and the indicators follow it. Viewport and Scroller hold plain
 * pointers back to the element, set in update() and cleared in left().
 */
#include "Platform/UI/Root.h"
#include "Platform/UI/ScrollElement.h"
#include "Platform/UI/Wrap.h"
#include <QScrollBar>
#include <QWheelEvent>
#include <cmath>

namespace UI {

// ---------------------------------------------------------------------------------------------- indicators
// A thin bar over the content, wider under the mouse.
class ScrollBar : public QScrollBar {
public:
    using QScrollBar::QScrollBar;
    QColor color;

protected:
    void paintEvent(QPaintEvent*) override {
        const bool down = orientation() == Qt::Vertical;
        const double room = down ? height() : width(), all = maximum() + pageStep();
        // With 400 of 1000 pixels in sight, the thumb is 400 * 400 / 1000 - 4 = 156 long; at value
        // 300 of 600 it starts at 2 + 240 / 2 = 122. The floor of 24 keeps it visible over very
        // long content.
        const double length = std::max(24.0, room * pageStep() / std::max(1.0, all)) - 4;
        // Mirrored, the value counts from the right, so the thumb's way is measured from the other
        // end.
        const int passed = !down && isRightToLeft() ? maximum() - value() : value();
        const double start = 2 + (room - 4 - length) * passed / std::max(1, maximum());
        const double breadth = underMouse() || isSliderDown() ? 7 : 4;
        const double side = (down ? width() : height()) - breadth - 2;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(color, underMouse() || isSliderDown() ? 0.5 : 0.28));
        painter.drawRoundedRect(down ? QRectF(side, start, breadth, length) : QRectF(start, side, length, breadth),
                                breadth / 2, breadth / 2);
    }
};

struct IndicatorNode : NodeOf<class IndicatorElement> {
    Qt::Orientation orientation = Qt::Vertical;
};
class IndicatorElement : public ElementOf<IndicatorNode> {
public:
    ScrollBar* bar() const { return static_cast<ScrollBar*>(widget()); }

private:
    void update(const IndicatorNode* before) override {
        if (!before) {
            auto* bar = new ScrollBar(node().orientation);
            bar->setFocusPolicy(Qt::NoFocus);
            bar->setContextMenuPolicy(Qt::NoContextMenu);
            bar->setAttribute(Qt::WA_Hover);
            // Just the thumb is painted, so what lies beneath the rest of the bar has to be drawn
            // first.
            bar->setAttribute(Qt::WA_OpaquePaintEvent, false);
            setWidget(bar);
            // Reached when the user drags the bar; moveContent() blocks the signal while it sets
            // the value itself. The cast needs the indicator to be a direct child of a
            // ScrollElement. The other axis keeps its offset.
            QObject::connect(bar, &QScrollBar::valueChanged, bar, [this](int value) {
                auto& scroll = static_cast<ScrollElement&>(*parent());
                const bool down = node().orientation == Qt::Vertical;
                scroll.scrollTo(down ? QPointF(scroll.offset().x(), value) : QPointF(value, scroll.offset().y()));
            });
        }
        bar()->color = environment().foreground.color();
        bar()->setLayoutDirection(environment().mirrored ? Qt::RightToLeft : Qt::LeftToRight);
    }
    Size fit(Proposal offer) override { return {offer.width.value_or(10), offer.height.value_or(10)}; }
    void paint(QPainter& painter) override { paintWidget(painter); }
};

// ---------------------------------------------------------------------------------------------- the moving content
struct ScrolledNode : Wraps<class ScrolledElement> {};
class ScrolledElement : public WrapperOf<ScrolledNode> {
    void update(const ScrolledNode* before) override {
        if (!before) setWidget(new QWidget, true);
        WrapperOf::update(before);
    }
};

// Clips the widgets inside, and takes the wheel and the keys that they leave.
class ScrollViewport : public QWidget {
public:
    // Null once the element has left; the handlers then pass their events on.
    ScrollElement* element = nullptr;

protected:
    void wheelEvent(QWheelEvent* event) override {
        // Without pixel deltas, a usual notch of 120 becomes 60 pixels.
        QPointF delta = event->hasPixelDelta() ? QPointF(event->pixelDelta()) : QPointF(event->angleDelta()) / 2;
        if (element && element->environment().mirrored) delta.rx() *= -1; // the offset counts from the right then
        const bool sideways = element && element->node().scrolling.axes == Qt::Horizontal;
        // A plain wheel also moves a purely sideways Scroll. This comes after the mirroring, so
        // turning down leads towards the end in both reading directions.
        if (sideways && delta.x() == 0) delta = {delta.y(), 0};
        // Wheel deltas are positive towards the start, while the offset grows towards the end,
        // hence the minus.
        if (element && element->canScroll(-delta))
            element->scrollBy(-delta);
        else
            event->ignore(); // to the one around it
    }
    void keyPressEvent(QKeyEvent* event) override {
        // A tenth of the old page stays in sight.
        const double page = height() * 0.9;
        double delta = 0;
        switch (event->key()) {
        case Qt::Key_PageDown: delta = page; break;
        case Qt::Key_PageUp: delta = -page; break;
        case Qt::Key_Down: delta = 40; break;
        case Qt::Key_Up: delta = -40; break;
        // Far beyond any real content; moveContent() cuts it down to the end.
        case Qt::Key_Home: delta = -1e9; break;
        case Qt::Key_End: delta = 1e9; break;
        default: break;
        }
        if (delta != 0 && element && element->canScroll({0, delta}))
            element->scrollBy({0, delta});
        else
            event->ignore();
    }
};

// ---------------------------------------------------------------------------------------------- scrolling
ScrollElement::~ScrollElement() = default;

// The viewport and the glide are made once, but the children are listed anew on each update. The
// content must come first: content() takes the front child and moveContent() casts those from
// index 1 on to indicators.
void ScrollElement::update(const ScrollNode* before) {
    if (!before) {
        auto* viewport = new ScrollViewport;
        viewport->element = this;
        setWidget(viewport, true);
        m_glide.setDuration(140);
        m_glide.setEasingCurve(QEasingCurve::OutCubic);
        QObject::connect(&m_glide, &QVariantAnimation::valueChanged, viewport, [this](const QVariant& offset) {
            // Qt may also report a value while glideBy() sets the ends of a stopped glide; that
            // must not move anything.
            if (m_glide.state() == QVariantAnimation::Running) scrollTo(offset.toPointF());
        });
    }
    const auto& scrolling = node().scrolling;
    // A scroller that has been swapped for another must let go here, as left() clears just the
    // current one.
    if (before && before->scrolling.scroller && before->scrolling.scroller != scrolling.scroller)
        before->scrolling.scroller->m_scroll = nullptr;
    if (scrolling.scroller) scrolling.scroller->m_scroll = this;
    std::vector<NodePtr> children;
    const View content(node().child);
    children.push_back(wrap<ScrolledNode>(content, [](auto&) {}).node());
    for (auto axis : {Qt::Vertical, Qt::Horizontal})
        if (scrolling.indicators && scrolling.axes.testFlag(axis))
            children.push_back(make<IndicatorNode>([&](IndicatorNode& n) { n.orientation = axis; }).node());
    setChildren(children);
}

// Cuts the ways back to this element, so that no glide step, viewport event or delayed toRow()
// reaches it afterwards.
void ScrollElement::left() {
    m_glide.stop();
    static_cast<ScrollViewport*>(widget())->element = nullptr;
    if (node().scrolling.scroller) node().scrolling.scroller->m_scroll = nullptr;
}

// An axis that scrolls is measured without a limit: a vertical Scroll offered 300 by 400 asks its
// content for its height at width 300.
Proposal ScrollElement::inner(Proposal offer) const {
    if (node().scrolling.axes & Qt::Horizontal) offer.width.reset();
    if (node().scrolling.axes & Qt::Vertical) offer.height.reset();
    return offer;
}

// A vertical Scroll offered 300 by 400 around content of 200 by 1000 takes 200 by 400. Without an
// offered height it takes the full 1000.
Size ScrollElement::fit(Proposal offer) {
    const Size size = content().measure(inner(offer));
    const auto axes = node().scrolling.axes;
    // Across, it takes what its content does, but never more than there is.
    return {axes & Qt::Horizontal ? offer.width.value_or(size.width())
                                  : std::min(size.width(), offer.width.value_or(Infinity)),
            axes & Qt::Vertical ? offer.height.value_or(size.height())
                                : std::min(size.height(), offer.height.value_or(Infinity))};
}

// Content of 1000 in a frame of 400 gives 600; content that fits gives 0.
QPointF ScrollElement::end() const {
    return {std::max(0.0, m_size.width() - frame().width()), std::max(0.0, m_size.height() - frame().height())};
}

void ScrollElement::arrange() {
    // This is the answer from the last placing, before the content grew; moveContent() overwrites
    // it. It starts as true, so a Scroll that follows the end also opens there.
    const bool wasAtEnd = m_atEnd;
    m_size = content().measure(inner(offer()));
    if (node().scrolling.followsEnd && wasAtEnd) m_offset = end();
    moveContent();
    fillLists(); // a taller window shows more of a list that itself stays as it is
}

void ScrollElement::moveContent() {
    const QPointF end = this->end();
    // The kept offset widens the vertical range. With an end of 600 and 640 kept, 640 is allowed;
    // after moving back to 620, only 620 is kept. The extra room thus shrinks until the offset is
    // between the ends again and m_kept is empty.
    const double kept = m_kept.value_or(0);
    m_offset = {std::clamp(m_offset.x(), 0.0, end.x()),
                std::clamp(m_offset.y(), std::min(0.0, kept), std::max(end.y(), kept))};
    const bool isBeyond = m_offset.y() < 0 || m_offset.y() > end.y();
    m_kept = isBeyond ? std::optional(m_offset.y()) : std::nullopt;
    // Offsets are whole pixels but the end may not be: 600 still counts as the end at 600.4. An
    // axis on which everything fits counts as at its end.
    m_atEnd = m_offset.y() >= end.y() - 1 && m_offset.x() >= end.x() - 1;
    const Size room = frame().size();
    // What scrolls sideways begins at the start, also while it is short.
    const bool sideways = node().scrolling.axes.testFlag(Qt::Horizontal);
    const QPointF middle(sideways ? 0 : std::max(0.0, (room.width() - m_size.width()) / 2), 0);
    put(content(), {middle - m_offset, m_size}, inner(offer()));
    for (size_t i = 1; i < children().size(); ++i) {
        auto& indicator = static_cast<IndicatorElement&>(*children()[i]);
        const bool down = indicator.node().orientation == Qt::Vertical;
        auto* bar = indicator.bar();
        // Changing range or value would otherwise call scrollTo() from within this placing.
        const QSignalBlocker quiet(bar);
        // Rounded up, so that even a fraction of a pixel out of sight gives the bar a range and
        // shows it.
        bar->setRange(0, int(std::ceil(down ? end.y() : end.x())));
        bar->setPageStep(int(down ? room.height() : room.width()));
        bar->setSingleStep(40);
        bar->setValue(int(std::lround(down ? m_offset.y() : m_offset.x())));
        indicator.show(bar->maximum() > 0);
        const Size size = down ? Size(10, room.height()) : Size(room.width(), 10);
        put(indicator, {{room.width() - size.width(), room.height() - size.height()}, size});
        indicator.repaint();
    }
}

void ScrollElement::paint(QPainter& painter) {
    painter.save();
    // Intersecting keeps the clip of an enclosing Scroll in force.
    painter.setClipRect(frame(), Qt::IntersectClip);
    paintChildren(painter, visible() & frame());
    painter.restore();
}

// The offset is compared after clamping, so pushing on at an end places the content again but
// doesn't fill the lists.
void ScrollElement::scrollTo(QPointF offset) {
    const QPointF before = m_offset;
    m_offset = {std::round(offset.x()), std::round(offset.y())};
    moveContent();
    if (m_offset != before) fillLists();
}

void ScrollElement::keep(double moved) {
    if (moved == 0) return;
    // Has to be set before scrolling, or the clamp would stop at the end: at 600 of 600, a move of
    // 40 keeps 640 and gets there.
    m_kept = m_offset.y() + moved;
    scrollBy({0, moved});
}

// A glide by nothing has its goal clamped between the ends, so from 640 with an end of 600 it runs
// back to 600.
void ScrollElement::letGo() {
    if (m_kept) glideBy({});
}

void ScrollElement::fillLists() {
    // A copy, since filling may add or remove lists during the walk.
    const auto lists = m_lists;
    for (auto* list : lists)
        if (m_lists.contains(list)) list->fill(); // it may have gone with a row of the one before
}

void ScrollElement::glideBy(QPointF delta) {
    // Turns add up while gliding: at 100 on the way to 160, another 60 leads to 220, not 160. The
    // state must be read before stop().
    const QPointF goal = (m_glide.state() == QVariantAnimation::Running ? m_goal : m_offset) + delta, end = this->end();
    m_goal = {std::clamp(goal.x(), 0.0, end.x()), std::clamp(goal.y(), 0.0, end.y())};
    m_glide.stop();
    m_glide.setStartValue(m_offset);
    m_glide.setEndValue(m_goal);
    m_glide.start();
}

// Room on one axis is enough; an axis with no movement never counts.
bool ScrollElement::canScroll(QPointF delta) const {
    const auto room = [](double offset, double end, double by) { return by < 0 ? offset > 0 : by > 0 && offset < end; };
    return room(m_offset.x(), end().x(), delta.x()) || room(m_offset.y(), end().y(), delta.y());
}

void ScrollElement::reveal(const QRectF& inWindow, std::optional<Qt::Alignment> align) {
    const QRectF row = inWindow.translated(-frameInWindow().topLeft()), room({0, 0}, frame().size());
    // Gives the distance to scroll. In a window of 400, a row from 380 to 440 needs 40 without
    // `align`, and (380 + 440 - 400) / 2 = 210 to be centred. A row in full sight needs 0; one
    // taller than the window shows its start.
    const auto shift = [&](double start, double end, double length, Qt::Alignment first, Qt::Alignment last) {
        if (align) return *align & first ? start : *align & last ? end - length : (start + end - length) / 2;
        return start < 0 || end - start > length ? start : end > length ? end - length : 0.0;
    };
    const bool across = node().scrolling.axes.testFlag(Qt::Horizontal);
    scrollBy({across ? shift(row.left(), row.right(), room.width(), Leading, Trailing) : 0,
              shift(row.top(), row.bottom(), room.height(), Top, Bottom)});
}

// Searches depth first, the element itself included, so the first of several equal keys wins.
Element* findKey(Element& element, const QString& key) {
    if (element.node().key == key) return &element;
    for (auto& child : element.children())
        if (auto* found = findKey(*child, key)) return found;
    return nullptr;
}

void ScrollElement::toRow(const QString& key, Qt::Alignment align) {
    // Rows in sight correct what was estimated of those on the way, so a second look may be needed.
    for (int look = 0; look < 3; ++look) {
        std::optional<QRectF> frame;
        // A built row's real frame goes before a list's answer. It is looked up on each round,
        // because scrolling may have built the row meanwhile.
        if (auto* row = findKey(content(), key)) frame = row->frameInWindow();
        for (auto* list : m_lists)
            if (!frame) frame = list->rowFrame(key);
        if (!frame) return;
        const QPointF before = m_offset;
        // An empty `align` asks for the smallest movement that shows the row.
        reveal(*frame, align ? std::optional(align) : std::nullopt);
        if (m_offset == before) return;
        environment().root->settle();
    }
}

void ScrollElement::toEdge(bool end) { scrollTo(end ? this->end() : QPointF()); }

void Scroller::toRow(const QString& key, Qt::Alignment align) {
    if (!m_scroll) return;
    // Waits for the layout so that rows added in this turn can be found. `alive` is asked first,
    // since m_scroll can't be read once the Scroller is gone; the Scroll may also have left by
    // then. Without a Scroll at the time of the call, the request is dropped.
    m_scroll->environment().root->afterLayout([=, this, alive = m_lifetime.token()] {
        if (alive && m_scroll) m_scroll->toRow(key, align);
    });
}

View Scroll(const Scrolling& scrolling, const View& content) {
    return make<ScrollNode>([&](ScrollNode& n) {
        n.child = content.node();
        n.scrolling = scrolling;
    });
}

} // namespace UI

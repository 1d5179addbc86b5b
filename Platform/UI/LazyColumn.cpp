/*
 * Shows long lists by mounting the rows near the scrolled window and keeping estimated heights for
 * the rest. Both list functions fill a LazyNode; its element takes keys and heights in update,
 * answers a size in fit, and on arrange registers with the nearest ScrollElement above it and runs
 * fill. There the range in sight is worked out, mounted and measured, again if that shifts the
 * range, and then placed. Keys tie this together: mounted children, cached nodes and remembered
 * heights are found by them, so m_keys, m_index and m_rows must describe the same rows.
 */
#include "Platform/UI/Root.h"
#include "Platform/UI/ScrollElement.h"
#include <cmath>

namespace UI {

struct LazyNode : NodeOf<class LazyColumnElement> {
    Qt::Orientation axis = Qt::Vertical;
    double spacing = 8;
    Qt::Alignment align;
    Rows rows;
};

// A lazy row is a column on its side: all that is measured and placed passes through `turned`.
class LazyColumnElement : public ElementOf<LazyNode>, private LazyElement {
    bool isRow() const { return node().axis == Qt::Horizontal; }
    // Swapping the axes is its own inverse, so the same call leads into column terms and back: 200
    // x 30 becomes 30 x 200.
    Size turned(Size size) const { return isRow() ? size.transposed() : size; }
    QPointF turned(QPointF point) const { return isRow() ? point.transposed() : point; }
    QRectF turned(const QRectF& frame) const { return {turned(frame.topLeft()), turned(frame.size())}; }
    Proposal turned(Proposal offer) const { return isRow() ? Proposal{offer.height, offer.width} : offer; }
    Size sizeOf(Element& row, std::optional<double> width) const {
        // No height is offered, so the row answers what it needs at this width.
        return turned(row.measure(turned(Proposal{width, {}})));
    }
    double width() const { return turned(frame().size()).width(); }

    void update(const LazyNode*) override {
        // m_heights and m_usual stay: a row that returns under its key starts with its known
        // height. m_built has to go, as its nodes hold the former `build`.
        m_keys.clear();
        m_index.clear();
        m_rows.clear();
        m_built.clear();
        for (qsizetype i = 0; i < node().rows.count; ++i) {
            QString key = node().rows.key(i);
            // A second "a" at index 3 becomes "a", a line break and "3"; otherwise both rows would
            // share one node and one height.
            if (m_index.contains(key)) key += u'\n' + QString::number(i); // equal ones are shown too
            m_keys << key;
            m_index.insert(m_keys.last(), i);
            m_rows.push_back(m_heights.value(m_keys.last(), m_usual));
        }
        // What is mounted shows its new values at once, so that whoever measures gets the truth.
        QList<qsizetype> mounted;
        for (auto& child : children())
            if (const auto index = indexOf(*child); index >= 0) mounted << index;
        std::sort(mounted.begin(), mounted.end());
        std::vector<NodePtr> rows;
        for (auto index : mounted) rows.push_back(row(index));
        setChildren(rows);
    }
    qsizetype indexOf(const Element& row) const { return m_index.value(row.node().key, -1); }

    NodePtr row(qsizetype index) {
        auto& node = m_built[m_keys[index]];
        // Built on first need and kept until the next update. The key given here is what indexOf
        // later reads from the mounted child.
        if (!node) {
            const auto build = this->node().rows.build;
            node = Component([build, index] { return build(index); }).key(m_keys[index]).node();
        }
        return node;
    }

    // ------------------------------------------------------------------------------------------ heights
    double top(qsizetype index) const {
        double top = 0;
        for (qsizetype i = 0; i < index; ++i) top += m_rows[size_t(i)] + node().spacing;
        return top;
    }
    // Leaves out the gap after the last row: three rows of 20 with spacing 8 give 84 - 8 = 76.
    double total() const { return m_keys.isEmpty() ? 0 : top(m_keys.size()) - node().spacing; }
    // Measures what is mounted; a row not seen yet is taken to be as high as the first.
    void learnHeights(double width) {
        for (auto& child : children()) {
            const double height = sizeOf(*child, width).height();
            // The first height that isn't 0 becomes the guess for all rows, then measured ones are
            // corrected: 20 and 30 among four rows give 20, 30, 20, 20.
            if (m_usual == 0) std::fill(m_rows.begin(), m_rows.end(), m_usual = height);
            m_heights[child->node().key] = m_rows[size_t(indexOf(*child))] = height;
        }
    }

    Size fit(Proposal offer) override { return turned(fitColumn(turned(offer))); }
    Size fitColumn(Proposal offer) {
        if (m_keys.isEmpty()) return {0, 0};
        // Without a mounted row there is nothing to guess from, so the first is mounted ahead of
        // arrange.
        if (children().empty()) setChildren({row(0)});
        if (offer.width && !std::isinf(*offer.width)) {
            // A width of 0 is answered but not measured at, which keeps such heights out of the
            // estimates.
            if (*offer.width > 0) learnHeights(*offer.width);
            return {*offer.width, total()};
        }
        // With no width or an endless one, the widest mounted row decides; rows not mounted have
        // no say.
        double width = 0;
        for (auto& child : children()) width = std::max(width, sizeOf(*child, offer.width).width());
        if (m_usual == 0) learnHeights(width);
        return {width, total()};
    }

    // ------------------------------------------------------------------------------------------ what is in sight
    ScrollElement* scroll() const {
        for (auto* e = parent(); e; e = e->parent())
            if (auto* scroll = dynamic_cast<ScrollElement*>(e)) return scroll;
        return nullptr;
    }
    void arrange() override {
        if (auto* scroll = this->scroll()) scroll->add(this);
        // range() starts at 0 or above, so -1 forces at least one round even if nothing has
        // scrolled.
        m_first = -1;
        fill();
    }
    void fill() override {
        // Heights learned in one round can move the range for the next; the limit ends this if it
        // doesn't settle.
        for (int round = 0; round < 4; ++round) {
            const auto [first, last] = range();
            if (first == m_first && last == m_last) break;
            m_first = first;
            m_last = last;
            std::vector<NodePtr> rows;
            const auto focused = focusedRow(); // stays, wherever it is, and so does what Tab leads to from anywhere
            for (qsizetype i = 0; i < m_keys.size(); ++i) {
                const bool isEnd = i == 0 || i == m_keys.size() - 1;
                const bool isNearFocus = focused >= 0 && std::abs(i - focused) <= 1;
                if (isEnd || isNearFocus || (i >= first && i < last)) rows.push_back(row(i));
            }
            // Must be taken before learnHeights changes m_rows. If a row above was guessed at 20
            // and is 50, top(first) grows by 30 and the scrolling moves by 30.
            const double before = total(), above = top(first);
            setChildren(rows);
            learnHeights(width());
            if (total() == before) continue;
            // A row above that turns out higher than thought would push those in sight down: scrolling follows it.
            if (auto* scroll = this->scroll(); scroll && top(first) != above)
                scroll->scrollBy(turned(QPointF(0, top(first) - above)));
            invalidate();
        }
        for (auto& child : children()) {
            const Size size = sizeOf(*child, width());
            const double room = width() - size.width();
            const double x = node().align & Leading ? 0 : node().align & Trailing ? room : room / 2;
            put(*child, turned(QRectF({x, top(indexOf(*child))}, size)), turned(Proposal{width(), {}}));
        }
    }
    std::pair<qsizetype, qsizetype> range() const {
        const auto* scroll = this->scroll();
        if (!scroll) return {0, m_keys.size()};
        // Half a window more on each side, so that a turn of the wheel finds its rows built.
        const QRectF window = turned(scroll->frameInWindow()), own = turned(frameInWindow());
        // A mirrored row counts from its right edge, which is `bottom` once turned.
        const bool fromTheEnd = isRow() && environment().mirrored;
        const double room = window.height(),
                     shift = fromTheEnd ? own.bottom() - window.bottom() : window.top() - own.top();
        // With a window of 400 scrolled by 1000, this spans 800 to 1600; rows of 40 with spacing
        // 10 then give first = 16 and last = 32, where last is no longer included.
        const double from = shift - room / 2, to = shift + room * 1.5;
        qsizetype first = 0;
        double at = 0;
        for (; first < m_keys.size() && at + m_rows[size_t(first)] < from; ++first)
            at += m_rows[size_t(first)] + node().spacing;
        qsizetype last = first;
        for (; last < m_keys.size() && at < to; ++last) at += m_rows[size_t(last)] + node().spacing;
        return {first, last};
    }
    // Searches the mounted rows; -1 means no focus or focus elsewhere.
    qsizetype focusedRow() const {
        const auto* focused = environment().root->focusWidget();
        if (!focused) return -1;
        for (auto& child : children())
            if (holds(*child, focused)) return indexOf(*child);
        return -1;
    }
    static bool holds(const Element& element, const QWidget* widget) {
        if (element.widget() == widget) return true;
        return std::any_of(element.children().begin(), element.children().end(),
                           [&](auto& child) { return holds(*child, widget); });
    }
    std::optional<QRectF> rowFrame(const QString& key) override {
        // Also answers for rows that are not mounted, from their remembered or guessed height.
        const auto index = m_index.value(key, -1);
        if (index < 0) return {};
        const auto corner = turned(frameInWindow().topLeft());
        return turned(QRectF(corner.x(), corner.y() + top(index), width(), m_rows[size_t(index)]));
    }
    void left() override {
        if (auto* scroll = this->scroll()) scroll->remove(this);
    }

    QStringList m_keys;
    QHash<QString, NodePtr> m_built;
    QHash<QString, qsizetype> m_index;
    QHash<QString, double> m_heights; // of all rows seen so far
    std::vector<double> m_rows;       // of all rows, in order
    double m_usual = 0;
    qsizetype m_first = -1, m_last = -1;
};

static View lazyList(Qt::Orientation axis, double spacing, Qt::Alignment align, Rows rows) {
    return make<LazyNode>([&](LazyNode& n) {
        n.axis = axis;
        n.spacing = spacing;
        n.align = align;
        n.rows = std::move(rows);
    });
}

View LazyColumn(double spacing, Qt::Alignment align, Rows rows) {
    return lazyList(Qt::Vertical, spacing, align, std::move(rows));
}
View LazyRow(double spacing, Rows rows) { return lazyList(Qt::Horizontal, spacing, Center, std::move(rows)); }

} // namespace UI

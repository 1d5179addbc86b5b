/*
 * Works out how large views are and where they stand in rows, columns, layers, grids and flowing
 * lines. A Layout answers two questions from an offer, how large it would be and which spot each
 * item gets, and both answers have to rest on the same sizes or items would overlap or leave gaps.
 * ArrangedElement ties a layout to the tree: it collects the items, asks the layout and puts each
 * item on its spot. In an offer a missing length asks for the ideal size, 0 for the least and
 * Infinity for the most.
 */
#include "Platform/UI/Layout.h"
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Strips.h"
#include <cmath>
#include <numeric>

namespace UI {

// Where `inner` starts in `outer` when aligned so.
static double across(double outer, double inner, Qt::Alignment align, Qt::Orientation direction) {
    const auto [start, end] = direction == Qt::Horizontal ? std::pair(Leading, Trailing) : std::pair(Top, Bottom);
    // With 100 outside and 40 inside the start is at 0, the end at 60 and the centre at 30. An
    // inner length that is too large gives a negative start, so that centred it reaches out
    // equally on both sides.
    if (align & start) return 0;
    return align & end ? outer - inner : (outer - inner) / 2;
}

static QRectF aligned(Size outer, Size inner, Qt::Alignment align) {
    return {{across(outer.width(), inner.width(), align, Qt::Horizontal),
             across(outer.height(), inner.height(), align, Qt::Vertical)},
            inner};
}

// ---------------------------------------------------------------------------------------------- rows and columns
struct Stack : Layout {
    Qt::Orientation direction = Qt::Horizontal;
    double spacing = 8;
    Qt::Alignment align = Center;

    bool horizontal() const { return direction == Qt::Horizontal; }
    double along(const Size& size) const { return horizontal() ? size.width() : size.height(); }
    // Replaces the length along the stack and passes on the one across it unchanged.
    Proposal offered(std::optional<double> along, const Proposal& offer) const {
        return horizontal() ? Proposal{along, offer.height} : Proposal{offer.width, along};
    }

    // What each item is offered: the least flexible first, an equal share of what is left; before it, whoever has
    // priority, who leaves the others no more than their least.
    std::vector<Proposal> offers(const Items& items, const Proposal& offer) const {
        const auto room = horizontal() ? offer.width : offer.height;
        std::vector<Proposal> offers(items.size(), offered(room, offer));
        // Without a length, with 0 or with an infinite one there is nothing to share out: the same
        // question goes to each item.
        if (!room || *room == 0 || std::isinf(*room)) return offers;
        struct Wish {
            size_t item;
            double priority, least, range;
        };
        std::vector<Wish> wishes;
        double reserved = 0;
        for (size_t i = 0; i < items.size(); ++i) {
            // Two measurements tell how far an item can give way. An item of fixed size has a
            // range of 0, a spacer an infinite one.
            const double least = along(items[i]->measure(offered(0, offer)));
            const double most = along(items[i]->measure(offered(Infinity, offer)));
            wishes.push_back({i, items[i]->priority(), least, most - least});
            reserved += least;
        }
        // The stiff ones go first, so that what they do not use is still there for the flexible
        // ones. Equals keep their order, which keeps the result the same from one layout to the
        // next.
        std::stable_sort(wishes.begin(), wishes.end(), [](const Wish& a, const Wish& b) {
            return a.priority != b.priority ? a.priority > b.priority : a.range < b.range;
        });
        // For example 216 with two gaps of 8 leaves 200. A label fixed at 40 is offered 100 and
        // takes 40, a text of 20 to 100 is then offered 160 and takes 100, and a spacer of lower
        // priority gets the remaining 60.
        double left = *room - spacing * double(items.size() - 1);
        for (size_t start = 0; start < wishes.size();) {
            size_t end = start;
            // Afterwards `reserved` holds only what the groups of lower priority need at least,
            // and this group must leave them that.
            for (; end < wishes.size() && wishes[end].priority == wishes[start].priority; ++end)
                reserved -= wishes[end].least;
            double least = 0;
            for (size_t i = start; i < end; ++i) least += wishes[i].least;
            for (; start < end; ++start) {
                const Wish& wish = wishes[start];
                const double room = left - reserved, count = double(end - start);
                // An equal share alone can be too little. With 100 left, one item of 60 to 70 and
                // one of 10 to 60, the first would get 50. The 30 beyond both minimums are halved
                // instead, of which it can use 10, so it is offered 70 and the second gets the
                // other 30.
                double own = room / count;
                // What the others need at least is theirs, the rest is shared: nothing is cut while everything fits.
                if (std::isfinite(wish.range))
                    own = std::max(own, wish.least + std::min(wish.range, (room - least) / count));
                // From here on `least` counts only the items of this group that are still to come.
                least -= wish.least;
                auto& share = offers[wish.item];
                share = offered(std::max(0.0, own), offer);
                // What is taken off is the size the item really has, not what it was offered.
                left -= along(items[wishes[start].item]->measure(share));
            }
        }
        return offers;
    }

    bool onBaseline() const { return horizontal() && (align & FirstBaseline) != 0; }
    static double lowestBaseline(const Items& items, const std::vector<Size>& sizes) {
        double lowest = 0;
        for (size_t i = 0; i < items.size(); ++i) lowest = std::max(lowest, items[i]->baseline(sizes[i]));
        return lowest;
    }
    std::vector<Size> sizes(const Items& items, const std::vector<Proposal>& offers) const {
        std::vector<Size> sizes;
        for (size_t i = 0; i < items.size(); ++i) sizes.push_back(items[i]->measure(offers[i]));
        return sizes;
    }

    Size measure(const Items& items, Proposal offer) const override {
        // Without items, size() - 1 would wrap around and give an enormous length.
        if (items.empty()) return {0, 0};
        const auto sizes = this->sizes(items, offers(items, offer));
        const double baseline = onBaseline() ? lowestBaseline(items, sizes) : 0;
        double length = spacing * double(items.size() - 1), breadth = 0;
        for (size_t i = 0; i < items.size(); ++i) {
            length += along(sizes[i]);
            // An item with a higher baseline moves down to the lowest one and may so make the row
            // taller than any item. Baselines at 10 and 20 with heights of 30 and 24 give 10 + 30
            // = 40.
            const double drop = onBaseline() ? baseline - items[i]->baseline(sizes[i]) : 0;
            breadth = std::max(breadth, drop + (horizontal() ? sizes[i].height() : sizes[i].width()));
        }
        return horizontal() ? Size(length, breadth) : Size(breadth, length);
    }

    std::vector<Spot> place(const Items& items, Size size, Proposal offer) const override {
        // Shared out from the offer and not from the size, exactly as measure() did, so that the
        // items come out as they were measured.
        const auto offers = this->offers(items, offer);
        const auto sizes = this->sizes(items, offers);
        const double baseline = onBaseline() ? lowestBaseline(items, sizes) : 0;
        std::vector<Spot> spots;
        double at = 0;
        for (size_t i = 0; i < items.size(); ++i) {
            QPointF corner;
            if (onBaseline())
                corner = {at, baseline - items[i]->baseline(sizes[i])};
            else if (horizontal())
                corner = {at, across(size.height(), sizes[i].height(), align, Qt::Vertical)};
            else
                corner = {across(size.width(), sizes[i].width(), align, Qt::Horizontal), at};
            // The offer goes along with the frame, because the item arranges its own content by
            // it.
            spots.push_back({{corner, sizes[i]}, offers[i]});
            at += along(sizes[i]) + spacing;
        }
        return spots;
    }

    double baseline(const Items& items, Size size) const override {
        if (!horizontal() || items.empty()) return Layout::baseline(items, size);
        double lowest = 0;
        // The offer is not known here, so each item is measured at its ideal width in the given
        // height.
        for (auto* item : items) lowest = std::max(lowest, item->baseline(item->measure({{}, size.height()})));
        return lowest;
    }
    // Tells spacers and dividers inside which way they have to run.
    std::optional<Qt::Orientation> axis() const override { return direction; }
};

// ---------------------------------------------------------------------------------------------- layers
struct Layered : Layout {
    Qt::Alignment align = Center;
    Size measure(const Items& items, Proposal offer) const override {
        Size size(0, 0);
        // All layers get the whole offer, and the largest of them sets the size. Smaller ones are
        // aligned within it by place().
        for (auto* item : items) size = size.expandedTo(item->measure(offer));
        return size;
    }
    std::vector<Spot> place(const Items& items, Size size, Proposal offer) const override {
        std::vector<Spot> spots;
        for (auto* item : items) spots.push_back({aligned(size, item->measure(offer), align), offer});
        return spots;
    }
};

// ---------------------------------------------------------------------------------------------- grids and flow
struct GridLayout : Layout {
    Columns columns;
    // The number of columns and the width of one. At least one column comes out even without
    // items, since the width is divided by the number and place() steps by it.
    std::pair<int, double> cells(const Proposal& offer, const Items& items) const {
        double width = offer.width.value_or(0);
        int count = columns.count;
        if (!offer.width || std::isinf(width)) {
            // Without a limit all items stand in one line, unless the number of columns is fixed.
            // Each column is then as wide as the widest item would like to be.
            if (columns.count == 0) count = std::max(1, int(items.size()));
            double widest = columns.minimum;
            for (auto* item : items) widest = std::max(widest, item->measure({}).width());
            return {count, widest};
        }
        // One gap is added on top because n columns have only n - 1 gaps. A width of 500 with
        // columns of at least 150 and gaps of 10 gives 510 / 160, so 3 columns, each (500 - 20) /
        // 3 = 160 wide.
        if (count == 0) count = std::max(1, int((width + columns.spacing) / (columns.minimum + columns.spacing)));
        // Fewer items than columns share the whole width: two items in that example get 245 each
        // instead of 160.
        if (columns.spreads) count = std::clamp(int(items.size()), 1, count);
        return {count, std::max(0.0, (width - columns.spacing * (count - 1)) / count)};
    }
    Size measure(const Items& items, Proposal offer) const override {
        const auto [count, width] = cells(offer, items);
        double height = 0;
        // place() does not look at the size, so it can be asked before there is one. Taking the
        // lowest edge of the items leaves out the spacing after the last line.
        for (auto& spot : place(items, {}, offer)) height = std::max(height, spot.frame.bottom());
        return {count * width + (count - 1) * columns.spacing, height};
    }
    std::vector<Spot> place(const Items& items, Size, Proposal offer) const override {
        const auto [count, width] = cells(offer, items);
        std::vector<Spot> spots;
        double y = 0;
        for (size_t start = 0; start < items.size(); start += size_t(count)) {
            const size_t end = std::min(items.size(), start + size_t(count));
            double tallest = 0;
            // The height of a line is known only after all its items were measured at their width,
            // hence the second pass over the same items.
            for (size_t i = start; i < end; ++i) tallest = std::max(tallest, items[i]->measure({width, {}}).height());
            for (size_t i = start; i < end; ++i) {
                // An item that can takes the whole height of its line, so that cards end together.
                const Proposal share{width, tallest};
                const auto cell = aligned({width, tallest}, items[i]->measure(share), columns.align);
                spots.push_back({cell.translated(double(i - start) * (width + columns.spacing), y), share});
            }
            y += tallest + columns.lineSpacing;
        }
        return spots;
    }
};

// Puts items one after another and begins a new line where the next would not fit.
struct FlowLayout : Layout {
    double spacing = 8, lineSpacing = 8;
    Size measure(const Items& items, Proposal offer) const override {
        Size size(0, 0);
        for (auto& spot : lines(items, offer.width.value_or(Infinity)))
            size = size.expandedTo({spot.frame.right(), spot.frame.bottom()});
        // A finite width is taken whole even if the lines are shorter. place() sees the size and
        // not the offer, and so breaks the lines where they were broken here.
        return {offer.width && std::isfinite(*offer.width) ? *offer.width : size.width(), size.height()};
    }
    // Rounding on the way here must not move the last item of a line.
    std::vector<Spot> place(const Items& items, Size size, Proposal) const override {
        return lines(items, size.width() + 0.5);
    }

private:
    // Every item at its ideal size: one that is wider than the room has a line of its own and reaches beyond it.
    std::vector<Spot> lines(const Items& items, double width) const {
        std::vector<Spot> spots;
        double x = 0, y = 0, tallest = 0;
        for (auto* item : items) {
            const Size size = item->measure({});
            // The first item of a line stays whatever its width, otherwise a wide one would leave
            // an empty line above it. In a width of 100 with gaps of 8, items of 40 and 50 end at
            // 98, and one of 30 would start at 106 and goes to the next line.
            if (x > 0 && x + size.width() > width) {
                y += tallest + lineSpacing;
                x = tallest = 0;
            }
            // Its own ideal size is also its offer, so the item arranges itself in just the room
            // that it asked for.
            spots.push_back({{{x, y}, size}, {size.width(), size.height()}});
            x += size.width() + spacing;
            tallest = std::max(tallest, size.height());
        }
        return spots;
    }
};

// ---------------------------------------------------------------------------------------------- their element
struct ArrangedNode : NodeOf<class ArrangedElement> {
    // Constant and possibly shared, so a layout must not keep anything from one call to the next.
    std::shared_ptr<const Layout> layout;
    std::vector<NodePtr> children;
};
class ArrangedElement : public ElementOf<ArrangedNode> {
    void update(const ArrangedNode*) override {
        const auto axis = node().layout->axis();
        // A layout without an axis, such as one for layers, leaves the axis of the stack around it
        // in force. The environment is changed only where the direction really differs.
        setChildren(node().children, !axis || *axis == environment().axis
                                         ? childEnvironment()
                                         : childEnvironment([&](Environment& e) { e.axis = *axis; }));
    }
    // An item need not be a child: a group hands out its own children in its place. The list is
    // built afresh on each call and keeps the order of the views.
    Layout::Items items() const {
        Layout::Items items;
        for (auto& child : children()) child->collectItems(items);
        return items;
    }
    Size fit(Proposal offer) override { return node().layout->measure(items(), offer); }
    void arrange() override {
        const auto items = this->items();
        const auto spots = node().layout->place(items, frame().size(), offer());
        // Spots and items are matched by position, so place() must return one spot for each item,
        // in their order.
        for (size_t i = 0; i < items.size(); ++i) put(*items[i], spots[i].frame, spots[i].offer);
    }
    double baseline(Size size) override { return node().layout->baseline(items(), size); }
};

static std::vector<NodePtr> nodes(const Views& views) {
    std::vector<NodePtr> nodes;
    for (auto& view : views) nodes.push_back(view.node());
    return nodes;
}

View Arranged(std::shared_ptr<const Layout> layout, const Views& views) {
    return make<ArrangedNode>([&](ArrangedNode& n) {
        n.layout = std::move(layout);
        n.children = nodes(views);
    });
}

static View stack(Qt::Orientation direction, double spacing, Qt::Alignment align, const Views& views) {
    Stack stack;
    stack.direction = direction;
    stack.spacing = spacing;
    stack.align = align;
    return Arranged(std::move(stack), views);
}
View Row(double spacing, Qt::Alignment align, const Views& views) {
    return stack(Qt::Horizontal, spacing, align, views);
}
View Column(double spacing, Qt::Alignment align, const Views& views) {
    return stack(Qt::Vertical, spacing, align, views);
}
View Layers(Qt::Alignment align, const Views& views) {
    Layered layout;
    layout.align = align;
    return Arranged(std::move(layout), views);
}
View Grid(const Columns& columns, const Views& views) {
    GridLayout layout;
    layout.columns = columns;
    return Arranged(std::move(layout), views);
}
View Flow(double spacing, double lineSpacing, const Views& views) {
    FlowLayout layout;
    layout.spacing = spacing;
    layout.lineSpacing = lineSpacing;
    return Arranged(std::move(layout), views);
}

// ---------------------------------------------------------------------------------------------- groups and nothing
struct GroupNode : NodeOf<class GroupElement> {
    std::vector<NodePtr> children;
};
class GroupElement : public ElementOf<GroupNode> {
    void update(const GroupNode*) override { setChildren(node().children); }
    // Within a container the group itself is no item. A row therefore spaces and aligns each of
    // its views as if they had been written there directly.
    void collectItems(std::vector<Element*>& items) override {
        for (auto& child : children()) child->collectItems(items);
    }
    // Outside a container its views stand on top of each other.
    Size fit(Proposal offer) override {
        Size size(0, 0);
        for (auto& child : children()) size = size.expandedTo(child->measure(offer));
        return size;
    }
    void arrange() override {
        for (auto& child : children()) put(*child, aligned(frame().size(), child->measure(offer()), Center), offer());
    }
    bool isAbsent() const override {
        // A group without children is absent too, as is one in which all children are.
        return std::all_of(children().begin(), children().end(), [](auto& child) { return child->isAbsent(); });
    }
};
View Group(const Views& views) {
    return make<GroupNode>([&](GroupNode& n) { n.children = nodes(views); });
}

struct NothingNode : NodeOf<class NothingElement> {};
class NothingElement : public ElementOf<NothingNode> {
    void update(const NothingNode*) override {}
    Size fit(Proposal) override { return {0, 0}; }
    bool isAbsent() const override { return true; }
};
View::View() {
    // All empty views share this one node, so a View has a node from the start and nobody needs to
    // check for null.
    static const NodePtr nothing = std::make_shared<NothingNode>();
    m_node = nothing;
}

// ---------------------------------------------------------------------------------------------- spacers and dividers
struct SpacerNode : NodeOf<class SpacerElement> {
    double minimum = 0;
};
class SpacerElement : public ElementOf<SpacerNode> {
    void update(const SpacerNode*) override {}
    // Served after the items of higher priority, a spacer gets only what they leave over.
    double priority() const override { return -1; }
    Size fit(Proposal offer) override {
        const double least = node().minimum;
        // It fills what it is offered along the stack but never goes below its minimum, which is
        // also its ideal size. Across the stack it takes nothing and so does not make a row
        // taller.
        return environment().axis == Qt::Horizontal ? Size(std::max(least, offer.width.value_or(least)), 0)
                                                    : Size(0, std::max(least, offer.height.value_or(least)));
    }
    // The lowest baseline in a row counts, so 0 moves none of the others.
    double baseline(Size) override { return 0; }
};
View Spacer(double minimum) {
    return make<SpacerNode>([&](SpacerNode& n) { n.minimum = minimum; });
}

struct DividerNode : NodeOf<class DividerElement> {
    Fill fill;
};
class DividerElement : public ElementOf<DividerNode> {
    void update(const DividerNode* before) override {
        if (!before || before->fill != node().fill) repaint();
    }
    Size fit(Proposal offer) override {
        // One unit thick, and as long as the offer across the stack. Where there is no offer it
        // settles for 10, so that its ideal size stays small and does not stretch the stack.
        return environment().axis == Qt::Horizontal ? Size(1, offer.height.value_or(10))
                                                    : Size(offer.width.value_or(10), 1);
    }
    void paint(QPainter& painter) override {
        // The brush is made for the whole frame, not for the strip being painted, so that the
        // strips join into one picture.
        paintInStrips(painter, frame(), visible(), [&] { painter.fillRect(frame(), node().fill.brush(frame())); });
    }
};
View Divider(const Fill& fill) {
    return make<DividerNode>([&](DividerNode& n) { n.fill = fill; });
}

// ---------------------------------------------------------------------------------------------- first that fits
struct FitsNode : NodeOf<class FitsElement> {
    std::vector<NodePtr> children;
    Qt::Orientations axes;
};
class FitsElement : public ElementOf<FitsNode>, public OneOfSeveral {
    // All the alternatives are built, also those that do not show. A change of size alone can then
    // switch between them without an update.
    void update(const FitsNode*) override { setChildren(node().children); }
    // The first child whose ideal size fits along the axes that matter, or the last one if none
    // does. With ideal widths of 420, 310 and 180 an offer of 300 chooses the third, and so does
    // one of 150. A length that is not offered rules nobody out. There must be at least one child.
    Element& chosen(const Proposal& offer) const {
        for (auto& child : children()) {
            const Size ideal = child->measure({});
            const bool wide = node().axes.testFlag(Qt::Horizontal) && offer.width && ideal.width() > *offer.width;
            const bool tall = node().axes.testFlag(Qt::Vertical) && offer.height && ideal.height() > *offer.height;
            if (!wide && !tall) return *child;
        }
        return *children().back();
    }
    Size fit(Proposal offer) override { return chosen(offer).measure(offer); }
    void arrange() override {
        // Chosen by the offer that fit() was asked with, not by the frame, so that the child shown
        // is the one that was measured.
        auto& shown = chosen(offer());
        for (auto& child : children()) child->show(child.get() == &shown);
        put(shown, QRectF({0, 0}, frame().size()), offer());
    }
    // No offer is at hand here, so the size takes its place in the choice.
    double baseline(Size size) override { return chosen({size.width(), size.height()}).baseline(size); }
};
View FirstThatFits(const Views& views, Qt::Orientations axes) {
    return make<FitsNode>([&](FitsNode& n) {
        n.children = nodes(views);
        n.axes = axes;
    });
}

} // namespace UI

#pragma once
#include "Platform/UI/View.h"

namespace UI {

// How a container arranges its items: it answers what size it takes for an offer, then where each item stands. It
// asks items for their size as often as it likes (answers are remembered) and counts from the leading top corner.
//
//   struct Diagonal : Layout {
//       Size measure(const Items& items, Proposal) const override { ... }
//       std::vector<Spot> place(const Items& items, Size size, Proposal) const override { ... }
//   };
//   Arranged<Diagonal>({}, {Text("a"), Text("b")})
struct Layout {
    using Items = std::vector<Element*>;
    struct Spot {
        QRectF frame;
        Proposal offer; // what the item had been offered when it answered this size
    };
    virtual ~Layout() = default;
    virtual Size measure(const Items& items, Proposal offer) const = 0;
    virtual std::vector<Spot> place(const Items& items, Size size, Proposal offer) const = 0;
    virtual double baseline(const Items& items, Size size) const {
        return items.empty() ? size.height() : items.front()->baseline(size);
    }
    virtual std::optional<Qt::Orientation> axis() const { return {}; } // in which spacers grow and dividers divide
};

View Arranged(std::shared_ptr<const Layout> layout, const Views& views);
template<std::derived_from<Layout> L> View Arranged(L layout, const Views& views) {
    return Arranged(std::make_shared<const L>(std::move(layout)), views);
}

// Items of one width: so many columns, or as many as fit with at least `minimum` each.
struct Columns {
    int count = 0;
    double minimum = 0;
    double spacing = 8, lineSpacing = 8;
    Qt::Alignment align = Center; // of an item in its cell
    bool spreads = false;         // few items share the whole width instead of leaving columns empty
};
View Grid(const Columns& columns, const Views& views);

// One after the other, as text: a new line begins where the width ends.
View Flow(double spacing, double lineSpacing, const Views& views);

// The first of these that fits the room at its ideal size, else the last.
View FirstThatFits(const Views& views, Qt::Orientations axes = Qt::Horizontal);

} // namespace UI

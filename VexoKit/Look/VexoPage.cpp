/*
 * Builds the frame of a page: its scrolling column, headings, empty states, small texts, and the
 * spread that rows and headings elsewhere rest on. VexoSpread wraps each of its two views in an
 * EndElement and gives them to SpreadLayout, which sets them at opposite ends of a line or, when
 * that gets too tight, under each other. Headings and empty states share pageTile and pageTitle
 * and differ in arrangement and size.
 */
#include "VexoKit/Look/VexoPage.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Scroll.h"
#include "VexoKit/Look/VexoBadge.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include <cmath>

using namespace UI;
using namespace VexoGlassTokens;

namespace {

struct SpreadLayout : Layout {
    static constexpr double gap = 10, lineGap = 8;
    static constexpr double comfortable = 200; // for a text that wraps

    Size measure(const Items& items, Proposal offer) const override {
        const double width = widthFor(items, offer);
        double height = 0;
        // Height comes from a trial run of place, so measuring and placing can't disagree on
        // whether the ends are stacked. The 0 passed as height does no harm, since place reads
        // only the width.
        for (const Spot& spot : place(items, {width, 0}, offer)) height = std::max(height, spot.frame.bottom());
        return {width, height};
    }
    std::vector<Spot> place(const Items& items, Size size, Proposal) const override {
        const Proposal all{size.width(), {}};
        if (items.empty()) return {};
        Element& first = *items.front();
        // An end without a partner gets the full width, with no gap held back.
        if (items.size() == 1) return {{{{0, 0}, first.measure(all)}, all}};

        const Size last = items.back()->measure({});
        const Proposal rest{size.width() - gap - last.width(), {}};
        const Size beside = first.measure(rest);
        // Stacks when the first view overflows its rest, or when a long text would get less than
        // 200. In a width of 250 with a last view of 80, the rest is 160: a text 600 wide stacks,
        // one 150 wide stays beside. The 0.5 absorbs rounding.
        if (*rest.width + 0.5 < std::max(beside.width(), std::min(comfortable, first.measure({}).width()))) {
            const Size above = first.measure(all);
            return {{{{0, 0}, above}, all}, {{{0, above.height() + lineGap}, items.back()->measure(all)}, all}};
        }
        const double height = std::max(beside.height(), last.height());
        // On one line both are centred on the taller one. Each spot carries the proposal it was
        // measured with, which for the last view is the empty one.
        return {{{{0, (height - beside.height()) / 2}, beside}, rest},
                {{{size.width() - last.width(), (height - last.height()) / 2}, last}, {}}};
    }

private:
    static double widthFor(const Items& items, Proposal offer) {
        if (offer.width && std::isfinite(*offer.width)) return *offer.width;
        // Starting at -gap leaves one gap fewer than there are items: widths of 100 and 50 give
        // -10 + 110 + 60 = 160. With no items the sum is -10, which the max turns into 0.
        double width = -gap;
        for (auto* item : items) width += gap + item->measure({}).width();
        return std::max(0.0, width);
    }
};

// Several views at one end of a spread stand in a row; none take no room.
struct EndNode : NodeOf<class EndElement> {
    View content;
};
class EndElement : public AroundOne<EndNode> {
    void update(const EndNode*) override { setChild(Row(8, {node().content}).node()); }
    // The row around the content always exists, so absence is asked of the row's first child, the
    // content itself.
    bool isAbsent() const override { return content().children().front()->isAbsent(); }
};
View spreadEnd(const View& content) {
    return make<EndNode>([&](EndNode& n) { n.content = content; });
}

View pageTile(const VexoPageTitle& title, double side) {
    if (title.symbol.isEmpty()) return {};
    // Symbol and colour are captured as copies, because the lambda may run after `title` is gone.
    return Inheriting([symbol = title.symbol, color = title.color, side](const Environment& around) {
        return VexoTile(symbol, color.isValid() ? color : around.tint, side);
    });
}

View pageTitle(const VexoPageTitle& title) {
    // A Group, not a Column, so the caller's column sets the spacing: 3 in a heading, 5 in an
    // empty state.
    return Group({Text(title.title).font(TextStyle::Title3, QFont::Bold).foreground(Qt::white),
                  when(!title.subtitle.isEmpty(),
                       [&] { return Text(title.subtitle).font(TextStyle::Callout).foreground(textSecondary); })});
}

} // namespace

View VexoPage(const Views& cards, Scroller* scroller) {
    return Scroll({.scroller = scroller}, Column(14, Leading, cards).fillWidth(Leading).padding(16));
}

View VexoPageHeading(const VexoPageTitle& title) {
    return VexoSpread(Row(12, {pageTile(title, 44), Column(3, Leading, {pageTitle(title)})}), title.trailing);
}

View VexoEmptyState(const VexoPageTitle& title) {
    // The limit of 520 holds for the words alone; the tile and the trailing view stand outside
    // that frame.
    return Column(14, {pageTile(title, 56), Column(5, {pageTitle(title)}).frame({.maxWidth = 520}), title.trailing})
        .textAlign(Center)
        .padding(28)
        .fillWidth();
}

View VexoCaption(const QString& text) { return Text(text).font(11).foreground(textSecondary); }

View VexoCode(const QString& text) { return SelectableText(text).font(11).monospaced(); }

View VexoSpread(const View& leading, const View& trailing) {
    return Arranged(SpreadLayout(), {spreadEnd(leading), spreadEnd(trailing)}).fillWidth(Leading);
}

/*
 * Composes the suite's cards, wells, headings and choices out of glass, shapes and text. What ties
 * them together is InCardGrid, a value in the environment: VexoCardGrid sets it, and
 * fillingItsCell reads it to decide whether a card also stretches in height. Choices share
 * selectable, which wraps the content in a button, draws its ground by state and tells screen
 * readers which one is chosen.
 */
#include "VexoKit/Look/VexoCards.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/InkOnTint.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Look/VexoPage.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Handed down by a grid to its own cards, not to those inside them.
struct InCardGrid {
    bool holds = false;
};

// As wide as the room, and in a grid as high as the others of its line.
View fillingItsCell(const View& content) {
    // The flag is known only where the card ends up, hence Inheriting. A card that finds it set
    // hands a cleared one to its content: in a grid, a VexoCard grows to the height of its line,
    // but a VexoWell inside that card fills the width alone.
    return Inheriting([content](const Environment& around) {
        if (!around.value<InCardGrid>().holds) return content.fillWidth(Leading);
        return content.with(InCardGrid()).fillBoth(Leading | Top);
    });
}

View selectable(const VexoSelection& selection, const Shape& shape, Action choose, const View& content) {
    const auto look = [selection, shape](const ButtonState& state) {
        // A colour that isn't valid means none was given, and the button's tint steps in.
        const QColor color = selection.color.isValid() ? selection.color : state.tint;
        const View back =
            selection.selected
                ? shape.fill(tintOfChosen(color)).border(faded(color, 0.75), 1.5)
                : shape.fill(faded(Qt::white, state.hovered ? 0.08 : 0.04)).border(faded(Qt::white, 0.10), 1);
        return state.label.background(back).opacity(state.pressed ? 0.8 : 1);
    };
    const View card = Button(content, std::move(choose)).with(ButtonStyle{.look = look, .shape = shape});
    return heardAsSelected(card, selection.selected);
}

} // namespace

// The filling is applied inside the glass, so padding and background grow with the content instead
// of staying small in a tall cell.
View VexoCard(const Views& rows) { return VexoGlassCard(16, 14, fillingItsCell(Column(11, Leading, rows))); }

View VexoTitledCard(const VexoTitle& title, const Views& rows) { return VexoCard({VexoHeading(title), Group(rows)}); }

View VexoHeading(const VexoTitle& title) {
    const View name = Inheriting([title](const Environment& around) {
        const bool bare = title.symbol.isEmpty();
        return (bare ? Text(title.title) : Row(6, FirstBaseline, {Symbol(title.symbol), Text(title.title)}))
            .font(TextStyle::Headline)
            .foreground(title.color.isValid() ? title.color
                        : bare                ? textPrimary
                                              : around.tint);
    });
    // The trailing view shares a line with the title only; the subtitle has the full width below
    // both.
    return Column(4, Leading, {VexoSpread(name, title.trailing), when(!title.subtitle.isEmpty(), [&] {
                                   return VexoCaption(title.subtitle);
                               })});
}

View VexoCardGrid(const Views& cards, double leastWidth, double spacing) {
    const Columns columns{
        .minimum = leastWidth, .spacing = spacing, .lineSpacing = spacing, .align = Leading | Top, .spreads = true};
    // Set on the grid as a whole, so each card finds it in its environment without a parameter of
    // its own.
    return Grid(columns, cards).with(InCardGrid{true});
}

View VexoWell(const View& content, const VexoWellOptions& options) {
    const Shape shape = Rounded(9);
    const QColor& color = options.color;
    // A valid colour wins over `dark`: with both given, the well is tinted at 0.10 with a border
    // at 0.28, and no black is laid down.
    const View back = color.isValid() ? shape.fill(faded(color, 0.10)).border(faded(color, 0.28), 1)
                      : options.dark  ? shape.fill(faded(Qt::black, 0.26))
                                      : shape.fill(faded(Qt::white, 0.05));
    return fillingItsCell(content).padding(options.padding).background(back);
}

View VexoSelectableCard(const VexoSelection& selection, Action choose, const View& content) {
    return selectable(selection, Rounded(11), std::move(choose), fillingItsCell(content).padding(selection.padding));
}

View VexoSelectablePill(const VexoSelection& selection, Action choose, const QString& title, const QString& symbol) {
    // Unlike a card, a pill doesn't go through fillingItsCell, so it keeps the size of its words
    // even in a grid.
    return selectable(selection, Capsule(), std::move(choose),
                      (symbol.isEmpty() ? Text(title) : Label(title, symbol))
                          .font(11, QFont::DemiBold)
                          .lineLimit(1)
                          .foreground(selection.selected ? textPrimary : textSecondary)
                          .padding(10, 5));
}

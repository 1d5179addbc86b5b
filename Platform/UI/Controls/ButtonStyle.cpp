/*
 * Builds the views of buttons out of a ButtonState. Each factory pairs a `look`, which makes the
 * view, with the `shape` that goes with it. Bordered and prominent buttons both go through
 * `framed` and paint the very shape they hand out; the other two only change the label. The
 * factory's size sets the corner radius, while the padding follows the size in the state.
 */
#include "Platform/UI/Controls/ButtonStyle.h"

namespace UI {

static const QColor dangerText("#ff7a8e");

View focusRing(const Shape& shape, const QColor& tint) {
    // Negative padding lets the ring reach 1.5 beyond the shape on each side, and passThrough
    // leaves the clicks to what is below it.
    return shape.stroke(faded(tint, 0.85), 2).padding(-1.5).passThrough();
}

QColor textOn(const QColor& fill) {
    // How bright people see it, not its average.
    const double light = 0.299 * fill.redF() + 0.587 * fill.greenF() + 0.114 * fill.blueF();
    // Pure yellow gives 0.299 + 0.587 = 0.886 and gets dark text; pure red gives 0.299 and gets
    // white. Exactly 0.6 still gets white.
    return light > 0.6 ? QColor(6, 16, 30, 235) : QColor(Qt::white);
}

static View lettered(const View& label, QFont::Weight weight) {
    // controlFont keeps the heavier of two weights, so a label inside bold text stays bold.
    return label.environment([=](Environment& e) { e.font = controlFont(e, weight); });
}

static View framed(const ButtonState& state, const Shape& shape, const QColor& text, const Shape& back) {
    const double horizontal = forSize(state.size, 12.0, 9.0, 7.0), vertical = forSize(state.size, 5.0, 3.5, 2.0);
    return lettered(state.label, QFont::Medium)
        .lineLimit(1)
        .foreground(text)
        .padding(horizontal, vertical)
        .background(back);
}

ButtonStyle borderedButton(ControlSize size) {
    const Shape shape = Rounded(forSize(size, 7.0, 6.0, 5.0));
    return {.look =
                [shape](const ButtonState& state) {
                    const double fill = state.pressed ? 0.22 : state.hovered ? 0.16 : 0.11;
                    const QColor text = state.role == Role::Destructive ? dangerText : faded(Qt::white, 0.96);
                    return framed(state, shape, text,
                                  shape.fill(faded(Qt::white, fill)).border(faded(Qt::white, 0.14), 1));
                },
            .shape = shape};
}

ButtonStyle prominentButton(ControlSize size) {
    const Shape shape = Rounded(forSize(size, 7.0, 6.0, 5.0));
    return {.look =
                [shape](const ButtonState& state) {
                    const QColor base = state.role == Role::Destructive ? QColor("#e5405c") : state.tint;
                    const QColor fill = state.pressed ? base.darker(118) : state.hovered ? base.lighter(108) : base;
                    // The text colour follows `base`, not `fill`, so it can't flip between dark
                    // and white while the button is hovered or pressed.
                    return framed(state, shape, textOn(base), shape.fill(fill));
                },
            .shape = shape};
}

ButtonStyle borderlessButton() {
    return {.look =
                [](const ButtonState& state) {
                    const View label =
                        state.role == Role::Destructive ? state.label.foreground(dangerText) : state.label;
                    return lettered(label, QFont::Normal).opacity(state.pressed ? 0.55 : 1);
                },
            .shape = Rounded(4)};
}

ButtonStyle plainButton(const Shape& shape) {
    return {.look = [](const ButtonState& state) { return state.label.opacity(state.pressed ? 0.7 : 1); },
            .shape = shape};
}

} // namespace UI

#pragma once
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/Shape.h"
#include "Platform/UI/View.h"

namespace UI {

enum class Role { Normal, Destructive, Cancel };

struct ButtonState {
    View label;
    bool pressed = false, hovered = false;
    double press = 0; // follows `pressed`, in as much time as the style takes
    Role role = Role::Normal;
    ControlSize size = ControlSize::Regular;
    QColor tint;
};

// How the buttons and menu buttons inside a view look: view.with(plainButton())
struct ButtonStyle {
    std::function<View(const ButtonState& state)> look; // none: bordered
    Shape shape = Rounded(6); // takes the clicks, and carries the ring of the keyboard's focus
    int milliseconds = 0;     // that pressing takes to show
};

ButtonStyle borderedButton(ControlSize size = ControlSize::Regular);
ButtonStyle prominentButton(ControlSize size = ControlSize::Regular); // filled with the tint
ButtonStyle borderlessButton();
ButtonStyle plainButton(const Shape& shape = Rectangle()); // the label alone; `shape` is its outline

// For controls of one's own.
View focusRing(const Shape& shape, const QColor& tint);
QColor textOn(const QColor& fill); // dark or light, whichever reads better

} // namespace UI

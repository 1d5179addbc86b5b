#pragma once
#include "Platform/UI/View.h"

namespace UI {

// A popover beside something that isn't a view, such as an item in the desktop's tray; `anchor` is its place on the
// screen. A click elsewhere closes it, and then it deletes itself. Beside a view: View::popover.
QWidget* openPopover(const QRect& anchor, std::function<View()> content);

} // namespace UI

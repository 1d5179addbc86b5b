#pragma once
#include "Platform/UI/View.h"

namespace UI {

// Shows a number on its way: when `target` changes, `look` is asked again until it is there, fast first and slow at the
// end. With 0 milliseconds it is there at once.
View Eased(double target, int milliseconds, std::function<View(double now)> look);

} // namespace UI

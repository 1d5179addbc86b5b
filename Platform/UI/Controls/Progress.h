#pragma once
#include "Platform/UI/View.h"

namespace UI {

// From 0 to 1, as wide as the room it is offered.
View ProgressBar(double fraction);
// Something goes on, nobody knows how long.
View Spinner();

} // namespace UI

#pragma once
#include "Platform/Foundation/Published.h"

namespace UI {

// How much larger than usual this desktop's letters are. Fonts follow it by themselves; what has to hold text asks.
double textScale();

// What the desktop tells beside the size of its font. Setting it lays every window out anew.
inline Platform::Published<double> textSizeFactor{1};

} // namespace UI

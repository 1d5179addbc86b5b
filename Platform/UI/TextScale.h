#pragma once

namespace UI {

// How much larger than usual this desktop's letters are. Fonts follow it by themselves; what has to hold text asks.
double textScale();

} // namespace UI

#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/View.h"

namespace UI {

// A header that shows and hides what is below it; all of it takes the click. `content` is built only while it is open.
View Disclosure(const View& header, const Binding<bool>& open, std::function<View()> content, double spacing = 8);

// The small arrow of a header of one's own: to the side while closed, down while open.
View DisclosureArrow(bool open);

} // namespace UI

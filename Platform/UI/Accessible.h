#pragma once
#include "Platform/UI/Element.h"

namespace UI {

// What a person reads in an element and all it holds.
QString textWithin(const Element& element);

} // namespace UI

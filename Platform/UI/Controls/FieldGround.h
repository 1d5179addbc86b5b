#pragma once
#include "Platform/UI/View.h"

namespace UI {

// What is painted around a plain text field: a click anywhere on it starts typing.
View FieldGround(const View& view);

} // namespace UI

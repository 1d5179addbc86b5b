#pragma once
#include "Platform/UI/View.h"

namespace UI {

// A named picture in the foreground colour, as large as the font around it asks for.
View Symbol(const QString& name);

// A symbol and a text on one line.
View Label(const QString& title, const QString& symbol);

} // namespace UI

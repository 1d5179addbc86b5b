#pragma once
#include "Platform/UI/View.h"

namespace UI {

// `title` is what the desktop's list of windows and screen readers call a sheet. It isn't shown.
View SheetContent(const QString& title, const View& content);

} // namespace UI

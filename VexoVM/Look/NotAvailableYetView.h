#pragma once
#include "Platform/UI/View.h"

// Stands in the place of what isn't built yet. `title` names it.
UI::View NotAvailableYetView(const QString& title, const QString& symbol);

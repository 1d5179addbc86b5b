#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Console/VMConsole.h"

// One row: which machine this is and how it stands, the latest notice, and what can be done.
UI::View VMConsoleToolbarView(VMConsole& console);

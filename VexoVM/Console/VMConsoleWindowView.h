#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Console/VMConsole.h"

// The content of a console window: the toolbar, the guest's screen, and the serial drawer while it is open.
UI::View VMConsoleWindowView(VMConsole& console);

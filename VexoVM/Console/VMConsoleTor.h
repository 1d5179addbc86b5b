#pragma once
#include "Platform/UI/Controls/Menu.h"
#include "VexoVM/Console/VMConsole.h"

// The Tor gateway in a console's toolbar.
UI::View VMConsoleTorBadge(VMConsole& console); // while it runs
UI::MenuItems VMConsoleTorMenu(VMConsole& console);

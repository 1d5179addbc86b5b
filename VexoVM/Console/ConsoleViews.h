#pragma once
#include "Platform/UI/Controls/Menu.h"
#include "VexoVM/Console/VMConsole.h"

// The pieces of a console window, each in the source file of its name.

// The content of a console window: the toolbar, the guest's screen, and the serial drawer while it is open.
UI::View VMConsoleWindowView(VMConsole& console);

// One row: which machine this is and how it stands, the latest notice, and what can be done.
UI::View VMConsoleToolbarView(VMConsole& console);

// Which machine this is, how it stands, and where it is reached.
UI::View VMConsoleIdentityStrip(VMConsole& console);

// Menus and buttons that act on the running machine and on its display.
UI::View VMConsoleActionCluster(VMConsole& console);

// The Tor gateway in a console's toolbar.
UI::View VMConsoleTorBadge(VMConsole& console); // while it runs
UI::MenuItems VMConsoleTorMenu(VMConsole& console);

// What the guest writes on its serial console, and a line to answer.
UI::View VMConsoleSerialDrawerView(VMConsole& console);

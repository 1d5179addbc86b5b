#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Console/VMConsole.h"

// Menus and buttons that act on the running machine and on its display.
UI::View VMConsoleActionCluster(VMConsole& console);

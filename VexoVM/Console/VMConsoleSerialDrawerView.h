#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Console/VMConsole.h"

// What the guest writes on its serial console, and a line to answer.
UI::View VMConsoleSerialDrawerView(VMConsole& console);

#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Console/VMConsole.h"

// Which machine this is, how it stands, and where it is reached.
UI::View VMConsoleIdentityStrip(VMConsole& console);

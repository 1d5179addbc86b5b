#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Console/VMConsole.h"

// The guest's screen, scaled to the room it has. While it has the keyboard every key is the guest's, but for
// Ctrl+Alt+G, which gives the keyboard back to the window.
UI::View VZDisplayRepresentable(VMConsole& console);

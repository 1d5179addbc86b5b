#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The folded part of the Tor card where bridges are entered. They reach the settings only by its button.
UI::View VMTorBridgesView(VMStudioViewModel& studio);

#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// A machine's hardware, how it boots, and what is done with it as a whole.
UI::View VMComputeBootTabView(const InspectedMachine& shown);

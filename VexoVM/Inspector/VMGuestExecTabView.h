#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// Commands in the guest over SSH, ready-made or typed, and what came of them.
UI::View VMGuestExecTabView(const InspectedMachine& shown);

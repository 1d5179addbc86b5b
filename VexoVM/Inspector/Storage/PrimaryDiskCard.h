#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// How full the machine's own disk is, how it grows, and how it gives space back.
UI::View primaryDiskCard(const InspectedMachine& shown);

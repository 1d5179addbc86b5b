#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// Who the machine is, what it does, and its power buttons.
UI::View headerCard(const InspectedMachine& shown);

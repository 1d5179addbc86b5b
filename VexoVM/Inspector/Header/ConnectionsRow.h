#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// Everything that reaches into the guest from the host, and what its disk takes of the host's.
UI::View connectionsRow(const InspectedMachine& shown);

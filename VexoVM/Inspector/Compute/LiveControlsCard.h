#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// What a running machine takes without a restart.
UI::View liveRuntimeHotControlsCard(const InspectedMachine& shown);

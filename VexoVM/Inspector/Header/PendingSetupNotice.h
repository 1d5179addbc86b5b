#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// What a new machine still lacks, and how it gets that. Nothing for one that is whole.
UI::View pendingSetupNotice(const InspectedMachine& shown);

#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// The forms keep what was typed, for the next entry.
UI::View secondaryDisksCard(const InspectedMachine& shown);
UI::View isoMediaCard(const InspectedMachine& shown);
UI::View networkDisksCard(const InspectedMachine& shown);

#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// A machine's disks and discs. Its buttons are never locked: each operation says what stands in its way.
UI::View VMStorageDisksTabView(const InspectedMachine& shown);

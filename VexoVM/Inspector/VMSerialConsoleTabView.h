#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// What the guest writes to its serial port, and a line to answer with.
UI::View VMSerialConsoleTabView(const InspectedMachine& shown);

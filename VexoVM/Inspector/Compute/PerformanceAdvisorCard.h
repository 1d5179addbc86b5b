#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// How well the machine's hardware suits the host, and the button that makes it so.
UI::View performanceAdvisorCard(const InspectedMachine& shown);

#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// What the guest finds at its next start. Locked while it runs or its memory is saved.
UI::View computeDisplayCard(const InspectedMachine& shown);
UI::View hypervisorHardwareCard(const InspectedMachine& shown);
UI::View linuxBootloaderCard(const InspectedMachine& shown);

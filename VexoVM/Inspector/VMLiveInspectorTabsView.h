#pragma once
#include "VexoVM/Inspector/InspectedMachine.h"

// The selected tab. What is typed into it stays while other machines are chosen, and goes with the tab.
UI::View VMLiveInspectorTabsView(const InspectedMachine& shown);

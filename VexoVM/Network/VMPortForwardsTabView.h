#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The inspector's tab in which a machine's port forwards are added, switched and watched.
UI::View VMPortForwardsTabView(VMStudioViewModel& studio, const VMMachineSpec& machine);

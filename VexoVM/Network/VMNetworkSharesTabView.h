#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The inspector's tab for a machine's network adapter, its simulated link and its shared folders.
UI::View VMNetworkSharesTabView(VMStudioViewModel& studio, const VMMachineSpec& machine, const VMRuntimeStatus& status);

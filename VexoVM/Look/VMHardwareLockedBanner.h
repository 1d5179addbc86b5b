#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// Says why a machine's hardware can't be changed now, and offers the way out. Nothing while it can.
UI::View VMHardwareLockedBanner(VMStudioViewModel& studio, const VMMachineSpec& machine, const VMRuntimeStatus& status);

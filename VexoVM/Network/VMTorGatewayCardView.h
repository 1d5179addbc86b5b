#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The host's Tor gateway, and this machine's way through it.
UI::View VMTorGatewayCardView(VMStudioViewModel& studio, const VMMachineSpec& machine);

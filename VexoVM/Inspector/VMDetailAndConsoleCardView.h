#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The section of machines: the selected one's header card above its inspector. Without any machine, a welcome.
UI::View VMDetailAndConsoleCardView(VMStudioViewModel& studio);

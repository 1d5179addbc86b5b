#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The section of machines: who the selected one is, what it does, and its power controls. Without any machine, a
// welcome.
UI::View VMDetailAndConsoleCardView(VMStudioViewModel& viewModel);

#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The section in which machines are grouped, run as groups, and read from and written to blueprints.
UI::View VMStacksAndBlueprintsView(VMStudioViewModel& studio);

#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// The new-machine wizard: three steps beside a live summary. Each showing starts from a fresh form.
UI::View VMCreationSheetView(VMStudioViewModel& viewModel);

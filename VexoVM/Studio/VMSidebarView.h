#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The studio's left column: its sections, the machines, and the way to sibling applications.
UI::View VMSidebarView(VMStudioViewModel& viewModel);

#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The studio window's content: top bar, sidebar, the section in front, news and sheets.
UI::View MainVMStudioView(VMStudioViewModel& viewModel);

#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// A field to type a few words into, and what can be done about them: chosen with the arrow keys and Return, or a click.
UI::View VMCommandPaletteSheet(VMStudioViewModel& viewModel);

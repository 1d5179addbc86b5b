#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// The help of the companion command-line tool, and whether it is there: it doesn't come with the studio.
UI::View VMCommandLineCard(VMStudioViewModel& viewModel);

#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// Every machine in a row, with the buttons that suit its state.
UI::View VMFleetCard(VMStudioViewModel& viewModel);

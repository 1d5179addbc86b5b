#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The application's preferences, its language, and its versions and logs.
UI::View VMSettingsView(VMStudioViewModel& viewModel);

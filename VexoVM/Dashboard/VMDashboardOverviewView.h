#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// The host and every machine at a glance.
UI::View VMDashboardOverviewView(VMStudioViewModel& viewModel);

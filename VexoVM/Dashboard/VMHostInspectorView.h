#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// What the host offers its machines: abilities and tools, USB devices, network bridges.
UI::View VMHostInspectorView(VMStudioViewModel& viewModel);

#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The section that shows the web gateway and the port forwards of all machines.
UI::View VMPortForwardStudioView(VMStudioViewModel& studio);

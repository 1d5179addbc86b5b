#pragma once
#include "Platform/UI/Controls/Menu.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// A machine in the sidebar: what it is, and by a dot what it does. A click selects it.
UI::View VMMachineRow(VMStudioViewModel& viewModel, const VMMachineSpec& machine);

// What fits the machine's state now.
UI::MenuItems machineMenu(VMStudioViewModel& viewModel, const QUuid& id);

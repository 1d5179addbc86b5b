#pragma once
#include "VexoKit/Menus/VexoMenuElement.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The menus that are VexoVM's own. `openStudio` brings the studio window to the front.
QList<VexoMenuElement> fileMenu(VMStudioViewModel& viewModel, std::function<void()> openStudio);
QList<VexoMenuElement> machineMenu(VMStudioViewModel& viewModel);
QList<VexoMenuElement> navigateMenu(VMStudioViewModel& viewModel, std::function<void()> openStudio);

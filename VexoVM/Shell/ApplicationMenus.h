#pragma once
#include "VexoKit/Menus/VexoMenuElement.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The machine that a menu's items mean at this moment.
using MeantMachine = std::function<std::optional<QUuid>()>;

// The menus that are VexoVM's own. `openStudio` brings the studio window to the front.
QList<VexoMenuElement> fileMenu(VMStudioViewModel& viewModel, MeantMachine meant, std::function<void()> openStudio);
QList<VexoMenuElement> machineMenu(VMStudioViewModel& viewModel, MeantMachine meant);
QList<VexoMenuElement> navigateMenu(VMStudioViewModel& viewModel, std::function<void()> openStudio);
QList<VexoMenuElement> helpMenu();

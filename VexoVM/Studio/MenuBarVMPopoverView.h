#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The machines at hand without the studio's window: what opens at the tray item.
struct MenuBarVMPopoverActions {
    std::function<void()> openStudio, quit;
};
UI::View MenuBarVMPopoverView(VMStudioViewModel& viewModel, const MenuBarVMPopoverActions& actions);

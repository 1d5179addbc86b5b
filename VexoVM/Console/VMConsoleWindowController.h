#pragma once
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The console windows: one for each running machine that isn't headless.
class VMConsoleWindowController {
public:
    VMConsoleWindowController(VMStudioViewModel& viewModel, const VexoAppMenuController& menus);
    ~VMConsoleWindowController();

    void showConsole(const QUuid& vmID); // opens the window, or brings it to the front
    void closeConsole(const QUuid& vmID);
    void updateWindowTitle(const VMMachineSpec& machine);

private:
    struct Private;
    std::unique_ptr<Private> m;
};

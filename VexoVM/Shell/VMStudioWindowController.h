#pragma once
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <QPointer>

// The studio window: made when it is first asked for, and kept. Closing hides it; without a tray it is minimised
// instead, since nothing else would lead back to it.
class VMStudioWindowController {
public:
    VMStudioWindowController(VMStudioViewModel& viewModel, const VexoAppMenuController& menus);
    ~VMStudioWindowController();

    void show();
    void toggle();
    bool isShown() const;
    bool isInFront() const;
    std::function<bool()> hasOtherWayIn; // a tray item in sight

private:
    class Window;
    VMStudioViewModel& m_viewModel;
    const VexoAppMenuController& m_menus;
    std::unique_ptr<Window> m_window;
};

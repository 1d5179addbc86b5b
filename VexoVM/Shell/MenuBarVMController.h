#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <QPointer>
#include <QSystemTrayIcon>
#include <memory>

// The item in the desktop's tray: how many machines run, and under a click the machines at hand.
class MenuBarVMController {
public:
    struct Actions {
        std::function<void()> openStudio, quit;
    };
    MenuBarVMController(VMStudioViewModel& viewModel, Actions actions);
    ~MenuBarVMController();

    bool isInSight() const; // the desktop has a tray, and the item is in it

private:
    void render();
    void togglePopover();
    void openStudio();
    VMStudioViewModel& m_viewModel;
    const Actions m_actions;
    std::unique_ptr<QMenu> m_menu;
    QPointer<QWidget> m_popover;
    QSystemTrayIcon m_item;
    std::unique_ptr<Platform::Observation> m_observation, m_visibility;
    int m_shownCount = -1;
};

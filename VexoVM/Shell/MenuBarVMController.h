#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <QSystemTrayIcon>
#include <memory>

// The item in the desktop's tray: how many machines run, and a way to the studio without its window.
class MenuBarVMController {
public:
    struct Actions {
        std::function<void()> openStudio, quit;
    };
    MenuBarVMController(VMStudioViewModel& viewModel, Actions actions);
    ~MenuBarVMController();

    void setVisible(bool visible);
    bool isInSight() const; // the desktop has a tray, and the item is in it

private:
    void render();
    VMStudioViewModel& m_viewModel;
    const Actions m_actions;
    std::unique_ptr<QMenu> m_menu;
    QSystemTrayIcon m_item;
    std::unique_ptr<Platform::Observation> m_observation;
};

#pragma once
#include "Platform/UI/Desktop/GlobalHotKeys.h"
#include "Platform/UI/Desktop/WidgetDesktop.h"
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "VexoVM/Console/VMConsoleWindowController.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVM/Shell/MenuBarVMController.h"
#include "VexoVM/Shell/VMStudioWindowController.h"

// The application: it owns the controller and all windows, takes files and links, and quits without hurting a guest.
class VexoVMAppDelegate {
public:
    VexoVMAppDelegate();

    // `arguments` are the program's own, without its name: flags, files and links.
    void launch(const QStringList& arguments);
    // What another start was asked to open; without anything it wants to see the studio.
    void openFromOtherStart(const QStringList& arguments);

    enum class Quit { asking, atOnce }; // at once: nobody is there to answer
    QCoro::Task<> quit(Quit how);
    bool hasQuit() const { return m_phase == Phase::finished; }

    VMStudioViewModel& viewModel() { return m_viewModel; }

private:
    void installHooks();
    void openStudio();
    bool open(const QStringList& arguments); // true when something was to be opened
    QCoro::Task<std::optional<bool>> askWhetherToHibernate(QList<VMMachineSpec> active);

    enum class Phase { running, finishing, finished } m_phase = Phase::running;
    UI::WidgetDesktop m_desktop;
    VMStore m_store;
    VMStudioViewModel m_viewModel;
    VexoAppMenuController m_menus;
    VMStudioWindowController m_studio;
    VMConsoleWindowController m_consoles;
    MenuBarVMController m_trayItem;
    UI::GlobalHotKeys m_hotKeys;
};

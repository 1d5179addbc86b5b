#pragma once
#include "VexoKit/HotKeys/VexoGlobalHotkeyManager.h"
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "VexoVM/Console/VMConsoleWindowController.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVM/Shell/MenuBarVMController.h"
#include "VexoVM/Shell/Quitting.h"
#include "VexoVM/Shell/TaskbarPresence.h"
#include "VexoVM/Shell/VMStudioWindowController.h"

// The application: it owns the controller and all windows, and takes files and links.
class VexoVMAppDelegate : public Platform::TaskOwner {
public:
    VexoVMAppDelegate(VMStore& store, Platform::Desktop& desktop);

    // `arguments` are the program's own, without its name: flags, and the addresses of files and links.
    void launch(const QStringList& arguments);
    // What another start was asked to open; without anything it wants to see the studio. Returns what became of it, for
    // a person at a terminal, or throws that. `left` tells that it has ended.
    QCoro::Task<QString> openFromOtherStart(QStringList arguments, std::stop_token left = {});

    Quitting& quitting() { return m_quitting; }
    VMStudioViewModel& viewModel() { return m_viewModel; }
    const VMStudioWindowController& studio() const { return m_studio; }

private:
    struct Start;
    void installHooks();
    std::optional<QUuid> meantMachine() const;
    void openStudio();
    void offerOtherBuild(const QString& program);
    QCoro::Task<> openAtLaunch(Operation opening);
    std::vector<Operation> openAll(const Start& start, const std::stop_token& left = {});
    Operation openInTurn(QUrl address, bool isConfirmed, std::stop_token left, std::shared_ptr<Platform::Turns> turns);
    Operation open(QUrl address, bool isConfirmed, std::stop_token left = {}); // without a yes it asks where it matters
    QList<QUuid> machinesMeant(const VMURLCommand& command) const;
    QCoro::Task<QString> settled(VMURLCommand::Action action, QUuid id);
    QCoro::Task<QStringList> allSettled(VMURLCommand::Action action, QList<QUuid> machines);

    Platform::Desktop& m_desktop;
    VMStudioViewModel m_viewModel;
    Quitting m_quitting{m_viewModel};
    const VexoAppMenuController m_menus;
    VMStudioWindowController m_studio;
    VMConsoleWindowController m_consoles;
    MenuBarVMController m_trayItem;
    const TaskbarPresence m_taskbar;
    VexoGlobalHotkeyManager m_hotkeys;
};

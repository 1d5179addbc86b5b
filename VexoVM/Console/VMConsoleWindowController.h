#pragma once
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVMCore/Mobile/MobileDisplay.h"

// The console windows: one for each running machine that isn't headless. Closing one never hurts its guest: the user
// or the settings say what becomes of it.
class VMConsoleWindowController : public Platform::TaskOwner {
public:
    VMConsoleWindowController(VMStudioViewModel& viewModel, const VexoAppMenuController& menus);
    ~VMConsoleWindowController();

    void showConsole(const QUuid& vmID); // opens the window, or brings it to the front
    void closeConsole(const QUuid& vmID);
    void updateWindowTitle(const VMMachineSpec& machine);
    static std::optional<QUuid> machineOfWindowInUse(); // none unless that window is a console
    // A person's, from a menu: told where they are.
    static void request(VMStudioViewModel& viewModel, Operation operation);

    // For a phone that looks on and joins in: on machines whose console is open.
    QCoro::Task<std::optional<MobileScreenFrame>> captureDisplayFrame(QUuid vmID, int maxWidth, double quality) const;
    QCoro::Task<MobileActionResponse> handleDisplayInput(QUuid vmID, MobileDisplayInputRequest request);

private:
    class Window;
    static Window* windowInUse(); // if it is a console
    void windowShouldClose(const QUuid& vmID);
    void closeBy(const QUuid& vmID, VMConsoleCloseBehavior behavior);
    void closeConsoleOnlyKeepVMRunning(const QUuid& vmID);
    QCoro::Task<> presentClosePrompt(QUuid vmID);
    // The window stays until the machine has ended, and tells if that fails.
    void run(const QUuid& vmID, VMMachineAction::Kind kind, const QString& done = {});
    QString title(const VMMachineSpec& machine) const;

    VMStudioViewModel& m_viewModel;
    const VexoAppMenuController& m_menus;
    std::map<QUuid, std::unique_ptr<Window>> m_windows;
};

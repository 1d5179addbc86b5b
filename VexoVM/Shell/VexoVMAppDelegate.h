#pragma once
#include "VexoKit/HotKeys/VexoGlobalHotkeyManager.h"
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "VexoVM/Console/VMConsoleWindowController.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVM/Shell/MenuBarVMController.h"
#include "VexoVM/Shell/TaskbarPresence.h"
#include "VexoVM/Shell/VMStudioWindowController.h"

// The application: it owns the controller and all windows, takes files and links, and quits without hurting a guest.
class VexoVMAppDelegate : public Platform::TaskOwner {
public:
    VexoVMAppDelegate(VMStore& store, Platform::Desktop& desktop);

    // `arguments` are the program's own, without its name: flags, and the addresses of files and links.
    void launch(const QStringList& arguments);
    // What another start was asked to open; without anything it wants to see the studio. Returns what became of it, for
    // a person at a terminal, or throws that. `left` tells that it has ended.
    QCoro::Task<QString> openFromOtherStart(QStringList arguments, std::stop_token left = {});

    // Only a person is asked anything. `successor` is a program that takes over: machines keep their memory for it.
    QCoro::Task<> quit(Asker by, QString successor = {});
    QString successor() const { return m_isLoggingOut ? QString() : m_successor; }
    bool hasQuit() const { return *m_phase == Phase::finished; }
    std::function<void()> onQuitting; // nothing holds it back any more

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
    VMAppQuitBehavior quitBehavior() const;
    QCoro::Task<std::optional<bool>> askHowToQuit(); // whether machines are hibernated; none: not at all
    QCoro::Task<std::optional<bool>> askWhetherToFinishWork();
    // Tells of problems `since` then. Throws when somebody has decided otherwise meanwhile.
    QCoro::Task<> workIsFinished(std::chrono::steady_clock::time_point since);
    struct AtStake {
        QList<VMMachineSpec> running = {};
        QString whyNotHibernate = {};
        std::optional<bool> hibernate = {}; // none: that is for the person to say
    };
    QCoro::Task<AtStake> atStake();
    QCoro::Task<std::optional<bool>> askWhetherToHibernate(AtStake machines);
    bool canHibernate(const VMMachineSpec& machine);
    QCoro::Task<QString> whyNotHibernate(); // empty when nothing speaks against it

    enum class Phase { running, asking, finishingWork, ending, finished };
    Platform::Published<Phase> m_phase{Phase::running};
    QString m_successor;
    bool m_isLoggingOut = false; // desktops wait for a program only while they see a window of it
    QCoro::Task<Platform::AlertAnswer> askBeforeQuitting(Platform::Alert alert);
    Platform::Desktop& m_desktop;
    VMStudioViewModel m_viewModel;
    const VexoAppMenuController m_menus;
    VMStudioWindowController m_studio;
    VMConsoleWindowController m_consoles;
    MenuBarVMController m_trayItem;
    const TaskbarPresence m_taskbar;
    VexoGlobalHotkeyManager m_hotkeys;
};

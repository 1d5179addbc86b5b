#pragma once
#include "VexoVM/Console/VZDisplayBridge.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// The machine of one console window. Its views read it here and so depend on nothing else that changes.
class VMConsoleSessionState {
public:
    VMConsoleSessionState(const VMMachineSpec& machine, VMStudioViewModel& viewModel)
        : vmID(machine.id)
        , spec(machine)
        , m_viewModel(viewModel)
        , m_mirror([this] {
            if (const auto machine = m_viewModel.machine(vmID)) spec = *machine;
        }) {}

    const QUuid vmID;
    Platform::Published<VMMachineSpec> spec; // the last one, should the machine be deleted meanwhile
    VMRuntimeStatus status() const { return m_viewModel.runtimeStatuses.value(vmID); }
    bool isGuestToolsConnected() const { return m_viewModel.connectedGuestToolsVMIDs.contains(vmID); }
    QString lastReceivedFile() const { return m_viewModel.lastReceivedFileByVM.value(vmID); }
    QString serialLog() const { return m_viewModel.serialBuffers.value(vmID); }

private:
    VMStudioViewModel& m_viewModel;
    Platform::Observation m_mirror;
};

// What the window itself is set to.
struct VMConsoleUIState {
    struct Notice {
        QString text;
        bool isError = false;
        bool operator==(const Notice&) const = default;
    };

    Platform::Published<bool> captureKeys{true}; // the desktop's own shortcuts go to the guest too
    Platform::Published<bool> autoResizeDisplay{true};
    Platform::Published<bool> isPinnedFloating, isDropTargeted, isSerialDrawerOpen;
    Platform::Published<std::optional<Notice>> notice;
    Platform::Published<QString> serialInput;
};

// What the parts of a console window share.
struct VMConsole {
    VMConsole(const VMMachineSpec& machine, VMStudioViewModel& actions);

    VMStudioViewModel& actions;
    VMConsoleSessionState session;
    VMConsoleUIState ui;
    VZDisplayBridge bridge;

    // Short news, which go by themselves after a few seconds.
    void tell(const QString& text) { show({text, false}); }
    void tellError(const QString& text) { show({text, true}); }
    // Runs an operation of the controller on this machine and tells how it went: `done`, or what went wrong.
    template<class... A>
    void run(QCoro::Task<> (VMStudioViewModel::*operation)(QUuid, A...), const QString& done = {},
             std::type_identity_t<A>... arguments) {
        actions.errorBanner = std::nullopt;
        Platform::spawn(follow((actions.*operation)(session.vmID, std::move(arguments)...), done));
    }
    void command(VMURLCommand command);                                       // for this machine
    Platform::Lifetime::Token lifetime() const { return m_lifetime.token(); } // ask it after each wait

private:
    void show(const VMConsoleUIState::Notice& notice);
    QCoro::Task<> follow(QCoro::Task<> operation, QString done);
    QTimer m_noticeEnds;
    std::unique_ptr<Platform::Observation> m_clipboard;
    Platform::Lifetime m_lifetime;
};

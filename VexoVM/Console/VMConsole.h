#pragma once
#include "VexoVM/Console/VZDisplayBridge.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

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
    VMRuntimeStatus status() const { return m_viewModel.runStates.reported(vmID); }
    std::optional<QString> whyItStandsStill() const; // by itself: because of its drive, or of the host's memory
    // Why the guest wouldn't get keys and clicks now.
    std::optional<QString> inputRefusal() const;
    bool isGuestToolsConnected() const { return m_viewModel.guests().connectedGuestToolsVMIDs.contains(vmID); }
    QString lastReceivedFile() const { return m_viewModel.guests().lastReceivedFileByVM.value(vmID); }
    const VMTorGatewayStatus& torStatus() const { return *m_viewModel.tor().torGatewayStatus; }
    bool isTorRouted() const { return m_viewModel.tor().isRouted(vmID); }
    QString serialLog() const { return m_viewModel.serialBuffers.value(vmID); }
    QString serialDevice() const { return spec->architecture == VMArchitecture::x86_64QEMU ? "ttyS0" : "hvc0"; }

private:
    VMStudioViewModel& m_viewModel;
    Platform::Observation m_mirror;
};

// What the window itself is set to.
struct VMConsoleUIState {
    struct Notice {
        enum Tone { success, neutral, problem };
        QString text;
        Tone tone = success;
        std::function<bool()> holds = {}; // given: it goes when this is no longer so
        bool isInFront() const { return tone == problem || text.size() > 80; } // else it fits into the toolbar
    };

    Platform::Published<bool> captureKeys{true}; // the desktop's own shortcuts go to the guest too
    Platform::Published<bool> autoResizeDisplay{true};
    Platform::Published<bool> isPinnedFloating, isDropTargeted, isSerialDrawerOpen;
    Platform::Published<std::optional<Notice>> notice;
    Platform::Published<QString> serialInput;
};

// What the parts of a console window share.
struct VMConsole : Platform::TaskOwner {
    VMConsole(const VMMachineSpec& machine, VMStudioViewModel& actions);

    VMStudioViewModel& actions;
    VMConsoleSessionState session;
    VMConsoleUIState ui;
    VZDisplayBridge bridge;

    // Short news, which go by themselves after a few seconds. Why the guest stands still is shown until it goes on.
    void tell(const QString& text) { show({text, Notice::success}); }
    void note(const QString& text) { show({text, Notice::neutral}); } // neither a success nor a problem
    void tellError(const QString& text) { show({text, Notice::problem}); }
    bool refusesInput(); // and says why
    // A person's request in this window, which tells how it went: `done`, or what went wrong.
    void run(Operation operation, const QString& done = {});
    void run(VMMachineAction::Kind kind, const QString& done = {}) { run(action(kind).run(), done); }
    // In the words of its outcome, and given some, in others until then.
    void runAndTell(Operation operation, const QString& meanwhile = {});
    void releaseKeyboard(); // until the window is left and comes back, or its screen is clicked
    VMMachineAction action(VMMachineAction::Kind kind) const { return actions.action(kind, session.vmID); }

private:
    using Notice = VMConsoleUIState::Notice;
    void show(const Notice& notice);
    void showWhatHolds();
    QCoro::Task<> follow(Operation operation, std::optional<QString> done);
    QTimer m_noticeEnds;
    std::unique_ptr<Platform::Observation> m_problem, m_truth;
};

#include "VexoVM/Console/VMConsoleWindowController.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/CompositorHints.h"
#include "Platform/UI/Root.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QApplication>
#include <QCloseEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QShortcut>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

static QCoro::Task<> showDisplay(VMConsole& console, std::shared_ptr<Platform::VirtualMachine> machine) {
    try {
        co_await console.bridge.open(machine);
    } catch (const std::exception& error) {
        console.tellError(Platform::errorText(error));
    }
}

class VMConsoleWindowController::Window : public QWidget {
public:
    Window(VMConsoleWindowController& owner, const VMMachineSpec& machine)
        : m_owner(owner)
        , m_console(machine, owner.m_viewModel) {
        setWindowTitle(owner.title(machine));
        UI::keepWithinScreen(this, {820, 540});
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins({});
        layout->setSpacing(0);
        m_menuBar = owner.m_menus.makeMenuBar(this);
        layout->setMenuBar(m_menuBar);
        m_root = std::make_unique<UI::Root>([this] { return VMConsoleWindowView(m_console); }, this);
        layout->addWidget(m_root.get());
        m_console.ui.captureKeys =
            UI::CompositorHints::lendsShortcuts() && owner.m_viewModel.settings->captureSystemKeysByDefault;
        new QShortcut(Qt::Key_F11, this, [this] { setWindowState(windowState() ^ Qt::WindowFullScreen); });
        UI::placeOnScreen(this, {1280, 820});
        if (const auto virtualMachine = owner.m_viewModel.runtimeController.virtualMachine(machine.id))
            Platform::spawn(showDisplay(m_console, virtualMachine));
    }

    VMConsole& console() { return m_console; }

protected:
    void changeEvent(QEvent* event) override {
        QWidget::changeEvent(event);
        // The whole screen is the guest's. The shortcuts of a bar that is hidden would be dead.
        if (event->type() == QEvent::WindowStateChange)
            m_menuBar->setMaximumHeight(isFullScreen() ? 0 : QWIDGETSIZE_MAX);
        // Left alone, Qt would give the keyboard to the first menu of the toolbar once the guest had released it.
        const bool isTyping = qobject_cast<QLineEdit*>(focusWidget());
        if (event->type() == QEvent::ActivationChange && isActiveWindow() && !isTyping && m_console.bridge.view)
            m_console.bridge.view->setFocus();
    }
    // Once the guest has released the keyboard, Shift+Tab would give it back unheard: the screen is the last stop.
    bool focusNextPrevChild(bool next) override {
        QWidget* stop = next || focusWidget() ? nullptr : m_console.bridge.view;
        if (!stop) return QWidget::focusNextPrevChild(next);
        do stop = stop->previousInFocusChain();
        while (!(stop->focusPolicy() & Qt::TabFocus) || !stop->isVisible() || !stop->isEnabled());
        stop->setFocus(Qt::BacktabFocusReason);
        return true;
    }
    void closeEvent(QCloseEvent* event) override {
        event->ignore(); // the owner closes it
        m_owner.windowShouldClose(m_console.session.vmID);
    }

private:
    VMConsoleWindowController& m_owner;
    VMConsole m_console;
    QMenuBar* m_menuBar = nullptr;
    std::unique_ptr<UI::Root> m_root; // its views use the console
};

VMConsoleWindowController::VMConsoleWindowController(VMStudioViewModel& viewModel, const VexoAppMenuController& menus)
    : m_viewModel(viewModel)
    , m_menus(menus) {}
VMConsoleWindowController::~VMConsoleWindowController() = default;

QString VMConsoleWindowController::title(const VMMachineSpec& machine) const {
    const bool isBurner = m_viewModel.status(machine.id).isBurnerSession;
    return (isBurner ? "🔥 Burner · " : QString()) + machine.name + " — VexoVM Pro Console";
}

void VMConsoleWindowController::showConsole(const QUuid& vmID) {
    auto& window = m_windows[vmID];
    if (!window) {
        const auto machine = m_viewModel.machine(vmID);
        if (!machine) {
            m_windows.erase(vmID);
            return;
        }
        window = std::make_unique<Window>(*this, *machine);
    }
    UI::bringToFront(window.get());
}

void VMConsoleWindowController::closeConsole(const QUuid& vmID) {
    const auto node = m_windows.extract(vmID);
    if (!node) return;
    // This may be one of the window's own events.
    node.mapped()->hide();
    node.mapped().release()->deleteLater();
}

VMConsoleWindowController::Window* VMConsoleWindowController::windowInUse() {
    for (QWidget* widget = QApplication::activeWindow(); widget; widget = widget->parentWidget())
        if (auto* window = dynamic_cast<Window*>(widget)) return window;
    return nullptr;
}

std::optional<QUuid> VMConsoleWindowController::machineOfWindowInUse() {
    if (auto* window = windowInUse()) return window->console().session.vmID;
    return {};
}

void VMConsoleWindowController::request(VMStudioViewModel& viewModel, Operation operation) {
    if (auto* window = windowInUse()) return window->console().runAndTell(std::move(operation));
    viewModel.request(std::move(operation));
}

void VMConsoleWindowController::updateWindowTitle(const VMMachineSpec& machine) {
    if (const auto found = m_windows.find(machine.id); found != m_windows.end())
        found->second->setWindowTitle(title(machine));
}

QCoro::Task<std::optional<MobileScreenFrame>> VMConsoleWindowController::captureDisplayFrame(QUuid vmID, int maxWidth,
                                                                                             double quality) const {
    const auto window = m_windows.find(vmID);
    if (window == m_windows.end()) co_return std::nullopt;
    co_return co_await window->second->console().bridge.captureJPEGFrame(maxWidth, quality);
}

QCoro::Task<MobileActionResponse> VMConsoleWindowController::handleDisplayInput(QUuid vmID,
                                                                                MobileDisplayInputRequest request) {
    using Kind = MobileDisplayInputKind;
    const auto window = m_windows.find(vmID);
    if (window == m_windows.end())
        co_return MobileActionResponse{.message = "VM display window is not active on the host."};
    if (const auto refusal = window->second->console().session.inputRefusal())
        co_return MobileActionResponse{.message = *refusal};
    VZDisplayBridge& bridge = window->second->console().bridge;
    const auto click = [&](VZDisplayBridge::Click click, const QString& done) {
        const bool ok = bridge.injectNormalizedClick(request.x.value_or(0.5), request.y.value_or(0.5), click);
        return MobileActionResponse{.ok = ok, .message = ok ? done : "Display view unavailable"};
    };
    switch (request.kind) {
    case Kind::tap: co_return click(VZDisplayBridge::Click::left, "Injected tap");
    case Kind::doubleTap: co_return click(VZDisplayBridge::Click::leftTwice, "Injected double-tap");
    case Kind::rightClick: co_return click(VZDisplayBridge::Click::right, "Injected right-click");
    case Kind::typeText: {
        // A long text takes 10 s, and a phone that hears nothing for so long sends it again.
        const QString text = request.text.value_or(QString());
        const GuestTyping::Result result = GuestTyping::plan(text);
        bridge.typeTextAsKeystrokes(text);
        QString message = result.typed ? u"Typed %1 keystroke(s)"_s.arg(result.typed) : "No ASCII text to type";
        if (result.typed && result.lost()) message += u", %1 not typed"_s.arg(result.lost());
        co_return MobileActionResponse{.ok = result.typed > 0, .message = message};
    }
    case Kind::shortcut: {
        const QString name = request.shortcut.value_or(QString());
        const bool ok = bridge.sendNamedShortcut(name);
        co_return MobileActionResponse{.ok = ok,
                                       .message = (ok ? "Sent shortcut '" : "Unknown shortcut '") + name + "'"};
    }
    }
    Q_UNREACHABLE();
}

void VMConsoleWindowController::run(const QUuid& vmID, VMMachineAction::Kind kind, const QString& done) {
    if (const auto window = m_windows.find(vmID); window != m_windows.end()) window->second->console().run(kind, done);
}

void VMConsoleWindowController::windowShouldClose(const QUuid& vmID) {
    const VMRuntimeStatus status = m_viewModel.status(vmID);
    if (!status.isLive() || !m_viewModel.machine(vmID)) return closeConsole(vmID);
    const VMConsoleCloseBehavior wanted = m_viewModel.settings->consoleCloseBehavior;
    const bool isPossible = wanted != VMConsoleCloseBehavior::hibernate ||
                            m_viewModel.action(VMMachineAction::hibernate, vmID).isAvailable();
    closeBy(vmID, isPossible ? wanted : VMConsoleCloseBehavior::ask);
}

void VMConsoleWindowController::closeBy(const QUuid& vmID, VMConsoleCloseBehavior behavior) {
    switch (behavior) {
    case VMConsoleCloseBehavior::keepRunning: return closeConsoleOnlyKeepVMRunning(vmID);
    case VMConsoleCloseBehavior::shutdown:
        return run(vmID, VMMachineAction::shutDown, vexoText("Shutting down…", "Kapatılıyor…"));
    case VMConsoleCloseBehavior::hibernate: return run(vmID, VMMachineAction::hibernate);
    case VMConsoleCloseBehavior::ask: return Platform::spawn(presentClosePrompt(vmID));
    }
}

void VMConsoleWindowController::closeConsoleOnlyKeepVMRunning(const QUuid& vmID) {
    closeConsole(vmID);
    const auto machine = m_viewModel.machine(vmID);
    if (!machine) return;
    m_viewModel.tell(vexoText(
        "'{0}' continues running in the background — click Display anytime to reconnect.",
        "'{0}' arka planda çalışmaya devam ediyor — yeniden bağlanmak için dilediğiniz zaman Ekran'a tıklayın.",
        {machine->name}));
}

QCoro::Task<> VMConsoleWindowController::presentClosePrompt(QUuid vmID) {
    const auto machine = m_viewModel.machine(vmID);
    if (!machine) co_return;
    const bool isBurner = m_viewModel.status(vmID).isBurnerSession;

    QList choices{VMConsoleCloseBehavior::keepRunning, VMConsoleCloseBehavior::shutdown}; // as the buttons stand
    Platform::Alert alert;
    const QString keepRunning = vexoText("Keep Running in Background", "Arka Planda Çalışmaya Devam Et");
    if (isBurner) {
        alert.message =
            vexoText("Close Burner Sandbox '{0}'?", "Tek Kullanımlık '{0}' kapatılsın mı?", {machine->name});
        alert.information =
            vexoText("Burner clones are disposable and cannot be hibernated. Shutting down deletes all temporary disk "
                     "changes automatically.",
                     "Tek kullanımlık klonlar hazırda bekletilemez. Kapatıldığında tüm geçici disk değişiklikleri "
                     "otomatik olarak silinir.");
        alert.buttons = {{.title = keepRunning}, {.title = vexoText("Shut Down & Shred", "Kapat ve Sil")}};
    } else if (!m_viewModel.abilities(*machine).hibernate) {
        alert.message = vexoText("Close '{0}'?", "'{0}' kapatılsın mı?", {machine->name});
        alert.information = vexoText("This VM can't be hibernated. Keep it running in the background or shut it down.",
                                     "Bu VM hazırda bekletilemez. Arka planda çalışır durumda bırakın veya kapatın.");
        alert.buttons = {{.title = keepRunning}, {.title = vexoText("Shut Down VM", "VM'i Kapat")}};
    } else {
        choices.prepend(VMConsoleCloseBehavior::hibernate);
        alert.message = vexoText("Hibernate '{0}' before closing?", "'{0}' kapatılmadan önce hazırda bekletilsin mi?",
                                 {machine->name});
        alert.information =
            vexoText("Hibernating saves the VM's full RAM state to disk for a quick resume next time. You can also "
                     "keep it running in the background or shut it down.",
                     "Hazırda bekletme, VM'in tüm RAM durumunu diske kaydeder ve bir sonraki açılışta kaldığı "
                     "yerden devam ettirir. Arka planda çalışır durumda bırakabilir veya kapatabilirsiniz.");
        alert.buttons = {{.title = vexoText("Hibernate (Save RAM)", "Hazırda Beklet (RAM'i Kaydet)")},
                         {.title = keepRunning},
                         {.title = vexoText("Shut Down VM", "VM'i Kapat")}};
    }
    // The choice holds for all machines, so it is made among all answers. Who has chosen to hibernate is asked only
    // where that can't be done, and keeps the choice for the others.
    if (choices.contains(VMConsoleCloseBehavior::hibernate) &&
        m_viewModel.settings->consoleCloseBehavior == VMConsoleCloseBehavior::ask)
        alert.suppression =
            vexoText("Remember my choice (changeable in Settings)", "Seçimimi hatırla (Ayarlar'dan değiştirilebilir)");
    alert.buttons.append({.title = vexoText("Cancel", "Vazgeç"), .cancels = true});

    alert.window = m_windows.contains(vmID) ? m_windows.at(vmID).get() : nullptr;
    const auto isLive = [this, vmID] { return m_viewModel.status(vmID).isLive(); };
    Platform::AlertAnswer answer;
    try {
        answer = co_await m_viewModel.ask(alert, {.machine = vmID, .holds = isLive});
    } catch (const Platform::Error&) { // it ended while the question stood
        co_return;
    }
    if (answer.button == choices.size()) co_return;
    const VMConsoleCloseBehavior choice = choices[answer.button];
    if (answer.suppressed)
        m_viewModel.updateSettings([choice](VexoVMSettings& settings) { settings.consoleCloseBehavior = choice; });
    closeBy(vmID, choice);
}

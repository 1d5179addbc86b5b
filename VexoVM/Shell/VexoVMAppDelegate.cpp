#include "VexoVM/Shell/VexoVMAppDelegate.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Shell/ApplicationMenus.h"
#include <QApplication>
#include <linux/input-event-codes.h>

// What the program was started with: flags, and addresses to open.
struct Start {
    explicit Start(const QStringList& arguments) {
        for (const QString& argument : arguments)
            if (argument == "--background" || argument == "--headless")
                inBackground = true;
            else if (!argument.startsWith("--"))
                addresses.append(QUrl(argument));
    }
    bool onlyLinks() const { return !addresses.isEmpty() && std::ranges::none_of(addresses, &QUrl::isLocalFile); }
    bool inBackground = false;
    QList<QUrl> addresses;
};

VexoVMAppDelegate::VexoVMAppDelegate(VMStore& store, Platform::Desktop& desktop)
    : m_desktop(desktop)
    , m_viewModel(store, desktop)
    , m_menus({
                  .appName = "VexoVM",
                  .settingsTitle = [] { return vexoText("Settings & Logs…", "Ayarlar ve Günlükler…"); },
                  .onOpenSettings =
                      [this] {
                          openStudio();
                          m_viewModel.selectedSection = VMStudioSection::settings;
                      },
                  .fileMenuItems = fileMenu(
                      m_viewModel, [this] { return meantMachine(); }, [this] { openStudio(); }),
                  .customMenus = {{[] { return vexoText("Machine", "Makine"); },
                                   machineMenu(m_viewModel, [this] { return meantMachine(); })},
                                  {[] { return vexoText("Navigate", "Git"); },
                                   navigateMenu(m_viewModel, [this] { openStudio(); })}},
                  .closeWindowKey = Qt::CTRL | Qt::Key_W,
                  .onQuit = [this] { Platform::spawn(quit(Quit::asking)); },
              },
              m_desktop)
    , m_studio(m_viewModel, m_menus)
    , m_consoles(m_viewModel, m_menus)
    , m_trayItem(m_viewModel,
                 {.openStudio = [this] { openStudio(); }, .quit = [this] { Platform::spawn(quit(Quit::asking)); }})
    // Without a tray nothing else would lead to them.
    , m_taskbar([this] { return m_viewModel.settings->hideDockIcon && m_trayItem.isInSight(); }) {
    m_studio.hasOtherWayIn = [this] { return m_trayItem.isInSight(); };
    installHooks();
}

// A console's menus mean its own machine, the studio's the selected one.
std::optional<QUuid> VexoVMAppDelegate::meantMachine() const {
    if (const auto own = VMConsoleWindowController::machineOfWindowInUse()) return own;
    if (const auto selected = m_viewModel.selectedMachine()) return selected->id;
    return {};
}

void VexoVMAppDelegate::installHooks() {
    m_viewModel.onOpenConsoleWindow = [this](const QUuid& id) { m_consoles.showConsole(id); };
    m_viewModel.onCloseConsoleWindow = [this](const QUuid& id) { m_consoles.closeConsole(id); };
    m_viewModel.onUpdateConsoleTitle = [this](const VMMachineSpec& machine) { m_consoles.updateWindowTitle(machine); };
    m_viewModel.isStudioWindowInFront = [this] { return m_studio.isInFront(); };
    m_viewModel.phones().onCaptureDisplayFrame =
        std::bind_front(&VMConsoleWindowController::captureDisplayFrame, &m_consoles);
    m_viewModel.phones().onSendDisplayInput =
        std::bind_front(&VMConsoleWindowController::handleDisplayInput, &m_consoles);
}

void VexoVMAppDelegate::openStudio() {
    if (!isUnseen) return m_studio.show();
    m_desktop.notify(
        "VexoVM",
        vexoText("VexoVM is running without a display. To see its window, quit it and start it on the desktop.",
                 "VexoVM ekransız çalışıyor. Penceresini görmek için kapatıp masaüstünde başlatın."));
}

void VexoVMAppDelegate::launch(const QStringList& arguments) {
    using enum VexoHotkeyDescriptor::Modifier;
    m_hotkeys.registerHotkey({.keyCode = KEY_V, .carbonModifiers = control | option | shift},
                             [this] { m_studio.toggle(); });
    // A link opens the studio if it needs it. Without a tray nothing else would lead to the application.
    const Start start(arguments);
    if (!start.inBackground && !(start.onlyLinks() && m_trayItem.isInSight())) openStudio();
    for (const QUrl& address : start.addresses) open(address);
}

void VexoVMAppDelegate::openFromOtherStart(const QStringList& arguments) {
    const Start start(arguments);
    if (start.addresses.isEmpty() && !start.inBackground) openStudio();
    for (const QUrl& address : start.addresses) open(address);
}

void VexoVMAppDelegate::open(const QUrl& address) {
    if (address.isLocalFile()) {
        const QString path = address.toLocalFile();
        if (!VMStudioViewModel::canOpen(path)) return;
        openStudio();
        m_viewModel.openFiles({path});
    } else if (const auto command = VMURLCommand::parse(address)) {
        if (command->requiresStudioWindow()) openStudio();
        m_viewModel.request(m_viewModel.handleURLCommand(*command));
    }
}

QCoro::Task<std::optional<bool>> VexoVMAppDelegate::askWhetherToHibernate(QList<VMMachineSpec> running) {
    QStringList names;
    for (const auto& machine : running) names << machine.name;
    const QString count = QString::number(running.size()), list = names.join(", ");
    Platform::Alert alert{
        .message = vexoText(count + " VM(s) running — Hibernate before quitting?",
                            count + " VM çalışıyor — Çıkmadan önce hazırda bekletilsin mi?"),
        .information = vexoText("Active VMs: " + list +
                                    ".\n\nHibernating saves full RAM state to disk so you can resume where you were "
                                    "next time (Burner, NVMe & legacy BIOS VMs stop cleanly).",
                                "Etkin VM'ler: " + list +
                                    ".\n\nHazırda bekletme tüm RAM durumunu diske kaydeder; bir sonraki açılışta "
                                    "kaldığınız yerden devam edersiniz (tek kullanımlık, NVMe ve eski BIOS'lu VM'ler "
                                    "düzgünce kapanır)."),
        .buttons = {{.title = vexoText("Hibernate & Quit", "Hazırda Beklet ve Çık"), .isDefault = true},
                    {.title = vexoText("Shut Down & Quit", "Kapat ve Çık")},
                    {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}},
        .suppression =
            vexoText("Remember my choice (changeable in Settings)", "Seçimimi hatırla (Ayarlar'dan değiştirilebilir)")};
    m_desktop.activate();
    const Platform::AlertAnswer answer = co_await m_desktop.ask(alert);
    if (answer.button > 1) co_return std::nullopt;
    const bool hibernate = answer.button == 0;
    if (answer.suppressed)
        m_viewModel.updateSettings([hibernate](VexoVMSettings& settings) {
            settings.appQuitBehavior =
                hibernate ? VMAppQuitBehavior::hibernateAndQuit : VMAppQuitBehavior::powerOffAndQuit;
            settings.autoHibernateOnQuit = hibernate;
        });
    co_return hibernate;
}

QCoro::Task<> VexoVMAppDelegate::quit(Quit how) {
    if (m_phase == Phase::ending || m_phase == Phase::finished) co_return;
    if (m_phase == Phase::asking && how == Quit::asking) {
        m_desktop.activate(); // the question stands already, perhaps behind other windows
        co_return;
    }
    const auto behavior = m_viewModel.settings->appQuitBehavior;
    std::optional<bool> hibernate = behavior != VMAppQuitBehavior::powerOffAndQuit;
    const auto running = m_viewModel.activeRunningMachines();
    if (behavior == VMAppQuitBehavior::ask && how == Quit::asking && !running.isEmpty()) {
        m_phase = Phase::asking;
        hibernate = co_await askWhetherToHibernate(running);
        if (m_phase != Phase::asking) co_return; // a request that can't wait has overtaken the question
        if (!hibernate) {
            m_phase = Phase::running;
            co_return;
        }
    }
    m_phase = Phase::ending;
    if (onQuitting) onQuitting();
    // Those too that are on their way up or down: none is cut off.
    if (m_viewModel.activeMachines().isEmpty())
        m_viewModel.cleanupBackgroundServicesBeforeExit();
    else
        co_await m_viewModel.shutdownAllForTermination(*hibernate);
    m_phase = Phase::finished;
    QCoreApplication::exit(); // not quit(), which a window may refuse
}

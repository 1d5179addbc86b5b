#include "VexoVM/Shell/VexoVMAppDelegate.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Shell/ApplicationMenus.h"
#include <QApplication>
#include <QDir>
#include <linux/input-event-codes.h>

VexoVMAppDelegate::VexoVMAppDelegate()
    : m_viewModel(m_store, m_desktop)
    , m_menus({
                  .appName = QStringLiteral("VexoVM"),
                  .settingsTitle = [] { return vexoText("Settings & Logs…", "Ayarlar ve Günlükler…"); },
                  .onOpenSettings =
                      [this] {
                          openStudio();
                          m_viewModel.selectedSection = VMStudioSection::settings;
                      },
                  .fileMenuItems = fileMenu(m_viewModel, [this] { openStudio(); }),
                  .customMenus = {{[] { return vexoText("Machine", "Makine"); }, machineMenu(m_viewModel)},
                                  {[] { return vexoText("Navigate", "Git"); },
                                   navigateMenu(m_viewModel, [this] { openStudio(); })}},
                  .closeWindowKey = Qt::CTRL | Qt::Key_W,
                  .onQuit = [this] { Platform::spawn(quit(Quit::asking)); },
              },
              m_desktop)
    , m_studio(m_viewModel, m_menus)
    , m_consoles(m_viewModel, m_menus)
    , m_trayItem(m_viewModel,
                 {.openStudio = [this] { openStudio(); }, .quit = [this] { Platform::spawn(quit(Quit::asking)); }}) {
    m_studio.hasOtherWayIn = [this] { return m_trayItem.isInSight(); };
    installHooks();
}

void VexoVMAppDelegate::installHooks() {
    m_viewModel.onOpenConsoleWindow = [this](const QUuid& id) { m_consoles.showConsole(id); };
    m_viewModel.onCloseConsoleWindow = [this](const QUuid& id) { m_consoles.closeConsole(id); };
    m_viewModel.onUpdateConsoleTitle = [this](const VMMachineSpec& machine) { m_consoles.updateWindowTitle(machine); };
    m_viewModel.onMenuBarVisibilityChanged = [this](bool shown) { m_trayItem.setVisible(shown); };
}

void VexoVMAppDelegate::openStudio() { m_studio.show(); }

void VexoVMAppDelegate::launch(const QStringList& arguments) {
    m_hotKeys.add(KEY_V, Qt::ControlModifier | Qt::AltModifier | Qt::ShiftModifier, [this] { m_studio.toggle(); });
    const bool inBackground =
        arguments.contains(QStringLiteral("--background")) || arguments.contains(QStringLiteral("--headless"));
    if (!open(arguments) && !inBackground) openStudio();
}

void VexoVMAppDelegate::openFromOtherStart(const QStringList& arguments) {
    if (!open(arguments)) openStudio();
}

bool VexoVMAppDelegate::open(const QStringList& arguments) {
    QStringList files;
    bool any = false;
    for (const QString& argument : arguments) {
        if (argument.startsWith(QStringLiteral("--"))) continue;
        any = true;
        const QUrl url(argument);
        if (url.isLocalFile()) {
            files.append(url.toLocalFile());
        } else if (const auto command = VMURLCommand::parse(url)) {
            if (command->requiresStudioWindow()) openStudio();
            m_viewModel.handleURLCommand(*command);
        } else {
            files.append(argument);
        }
    }
    if (!files.isEmpty()) {
        openStudio();
        m_viewModel.openFiles(files);
    }
    return any;
}

QCoro::Task<std::optional<bool>> VexoVMAppDelegate::askWhetherToHibernate(QList<VMMachineSpec> active) {
    QStringList names;
    for (const auto& machine : active) names << machine.name;
    const QString count = QString::number(active.size()), list = names.join(QStringLiteral(", "));
    Platform::Alert alert{
        .message = vexoText(count + " VM(s) running — Hibernate before quitting?",
                            count + " VM çalışıyor — Çıkmadan önce hazırda bekletilsin mi?"),
        .information =
            vexoText("Active VMs: " + list +
                         ".\n\nHibernating saves full RAM state to disk so you can resume in under 2 seconds "
                         "next time (Burner & QEMU x86_64 VMs stop cleanly).",
                     "Etkin VM'ler: " + list +
                         ".\n\nHazırda bekletme tüm RAM durumunu diske kaydeder; bir sonraki açılışta 2 "
                         "saniyeden kısa sürede devam edersiniz (tek kullanımlık ve QEMU x86_64 VM'leri "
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
    // Asking counts as finishing: a second request shows no second question. One that can't wait overtakes it.
    if (m_phase == Phase::finished || (m_phase == Phase::finishing && how == Quit::asking)) co_return;
    m_phase = Phase::finishing;
    const auto active = m_viewModel.activeMachines();
    if (!active.isEmpty()) {
        const auto behavior = m_viewModel.settings->appQuitBehavior;
        std::optional<bool> hibernate = behavior != VMAppQuitBehavior::powerOffAndQuit;
        if (behavior == VMAppQuitBehavior::ask && how == Quit::asking) {
            hibernate = co_await askWhetherToHibernate(active);
            if (m_phase == Phase::finished) co_return;
            if (!hibernate) {
                m_phase = Phase::running;
                co_return;
            }
        }
        co_await m_viewModel.shutdownAllForTermination(*hibernate);
    } else {
        m_viewModel.cleanupBackgroundServicesBeforeExit();
    }
    m_phase = Phase::finished;
    QCoreApplication::exit(); // not quit(), which a window may refuse
}

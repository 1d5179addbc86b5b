/*
 * Wires the windows, menus, tray item and quitting to one view model, and carries out what the
 * program was started with. launch() handles this process's own arguments, openFromOtherStart()
 * those of another start, which gets its answer as text or as an exception. Both go through
 * openAll(), which gives each address an open() in the turn of its machine. For links, open() runs
 * the command and then waits in allSettled() for the machines it meant, so that a script can rely
 * on the result.
 */
#include "VexoVM/Shell/VexoVMAppDelegate.h"
#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Foundation/Terminal.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVM/Shell/ApplicationMenus.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include <QApplication>
#include <linux/input-event-codes.h>
#include <unistd.h>

// What the program was started with: flags, and addresses to open.
struct VexoVMAppDelegate::Start {
    explicit Start(const QStringList& arguments)
        : isHeadless(arguments.contains("--headless"))
        , inBackground(isHeadless || arguments.contains("--background"))
        , isConfirmed(arguments.contains("--yes")) {
        // What doesn't begin with two dashes is taken as an address; flags that aren't known are
        // passed over.
        for (const QString& argument : arguments)
            if (!argument.startsWith("--"))
                addresses.append(QUrl(argument));
            else if (argument.startsWith(Platform::SingleInstance::otherBuild))
                otherBuild = argument.mid(Platform::SingleInstance::otherBuild.size());
    }
    // The order matters: members are initialised as declared, and inBackground reads isHeadless. A
    // headless start therefore counts as a background one too.
    const bool isHeadless, inBackground, isConfirmed;
    // False for a start without addresses, and as soon as one of them is a file.
    bool onlyLinks() const { return !addresses.isEmpty() && std::ranges::none_of(addresses, &QUrl::isLocalFile); }
    QList<QUrl> addresses;
    QString otherBuild; // the program, where it isn't this one
};

// The callbacks capture `this` and look up members such as m_studio and m_quitting only when they
// are called, so they can be handed over before those members are built.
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
                  .helpMenuItems = helpMenu(),
                  .onQuit = [this] { Platform::spawn(m_quitting.begin(Asker::person)); },
              },
              m_desktop)
    , m_studio(m_viewModel, m_menus)
    , m_consoles(m_viewModel, m_menus)
    , m_trayItem(m_viewModel, {.openStudio = [this] { openStudio(); },
                               .quit = [this] { Platform::spawn(m_quitting.begin(Asker::person)); }})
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
    m_viewModel.onCloseConsoleWindow = [this](const QUuid& id) {
        // During a logout the consoles stay open although their machines go down: a desktop may
        // stop waiting for a program that has no window left.
        if (!m_quitting.isLogout()) m_consoles.closeConsole(id);
    };
    m_viewModel.onUpdateConsoleTitle = [this](const VMMachineSpec& machine) { m_consoles.updateWindowTitle(machine); };
    m_viewModel.isStudioWindowInFront = [this] { return m_studio.isInFront(); };
    m_viewModel.isConsoleInFront = [](const QUuid& id) {
        return VMConsoleWindowController::machineOfWindowInUse() == id;
    };
    m_viewModel.phones().onCaptureDisplayFrame =
        std::bind_front(&VMConsoleWindowController::captureDisplayFrame, &m_consoles);
    m_viewModel.phones().onSendDisplayInput =
        std::bind_front(&VMConsoleWindowController::handleDisplayInput, &m_consoles);
}

void VexoVMAppDelegate::openStudio() {
    // Without a display nothing is shown and nothing is reported; callers that owe an answer check
    // isSeen() themselves.
    if (m_desktop.isSeen()) m_studio.show();
}

void VexoVMAppDelegate::launch(const QStringList& arguments) {
    using enum VexoHotkeyDescriptor::Modifier;
    m_hotkeys.registerHotkey({.keyCode = KEY_V, .carbonModifiers = control | option | shift},
                             [this] { m_studio.toggle(); });
    // A link opens the studio if it needs it. Without a tray nothing else would lead to the application.
    const Start start(arguments);
    // For example, a start with one link opens no window here if the tray item is in sight, while
    // a file, or no address at all, opens the studio.
    if (!start.inBackground && !(start.onlyLinks() && m_trayItem.isInSight())) openStudio();
    for (Operation& opening : openAll(start)) Platform::spawn(openAtLaunch(std::move(opening)));
    if (!start.isHeadless || !::isatty(STDOUT_FILENO)) return; // a PIN is for eyes, not for a journal
    if (const QString invitation = m_viewModel.phones().pairingInvitation(); !invitation.isEmpty())
        Platform::Terminal::print(invitation);
}

// Side by side, but what concerns one machine in turn: "stop" and then "start" is how a script restarts it.
std::vector<Operation> VexoVMAppDelegate::openAll(const Start& start, const std::stop_token& left) {
    // Shared pointers keep each queue alive after this function returns, as the operations still
    // need it.
    QHash<QUuid, std::shared_ptr<Platform::Turns>> turns;
    std::vector<Operation> opened;
    for (const QUrl& address : start.addresses) {
        const QString name = VMURLCommand::parse(address).value_or(VMURLCommand()).nameOrID;
        const auto machine = name.isEmpty() ? std::nullopt : m_viewModel.findMachine(name);
        // An address that names no known machine gets a random key, and so a queue that nobody
        // else is in. The name and the ID of one machine lead to the same key.
        auto& own = turns[machine ? machine->id : QUuid::createUuid()];
        if (!own) own = std::make_shared<Platform::Turns>();
        opened.push_back(openInTurn(address, start.isConfirmed, left, own));
    }
    return opened;
}

// Parameters are taken by value because the coroutine can outlive the caller's list. `turn` lives
// to the end of the body, so the next address for this machine waits until this one is done, its
// settling included.
Operation VexoVMAppDelegate::openInTurn(QUrl address, bool isConfirmed, std::stop_token left,
                                        std::shared_ptr<Platform::Turns> turns) {
    const auto turn = co_await turns->next();
    co_return co_await open(address, isConfirmed, left);
}

// Nobody awaits these operations for their result, so their exceptions end here; a refusal is
// logged.
QCoro::Task<> VexoVMAppDelegate::openAtLaunch(Operation opening) {
    try {
        co_await opening;
    } catch (const Declined& declined) {
        m_viewModel.logger.info(declined.text(), "links");
    } catch (const std::exception&) { // the news have told it
    }
}

static QString isUnseen() {
    return vexoText("VexoVM is running without a display. To see its window, quit it and start it on the desktop.",
                    "VexoVM ekransız çalışıyor. Penceresini görmek için kapatıp masaüstünde başlatın.");
}

// After an update, people believe that they use the new version.
void VexoVMAppDelegate::offerOtherBuild(const QString& program) {
    // The action passes `program` on as the successor, so begin() goes for hibernating even where
    // the setting says to shut down.
    m_viewModel.news.add(
        {.kind = VMNews::notice,
         .text = vexoText("VexoVM was updated, and this is still the version from before.",
                          "VexoVM güncellendi, ancak bu hâlâ önceki sürüm."),
         .holds = [this] { return !*m_viewModel.isEnding; },
         .action = VMNews::Action{vexoText("Hibernate & Restart", "Hazırda Beklet ve Yeniden Başlat"),
                                  [this, program] { Platform::spawn(m_quitting.begin(Asker::person, program)); }}});
}

QCoro::Task<QString> VexoVMAppDelegate::openFromOtherStart(QStringList arguments, std::stop_token left) {
    const Start start(arguments);
    // Without addresses, only a start that isn't in the background shows the window, and it is
    // refused if there is no display. A headless one gets the pairing invitation as its answer.
    if (start.addresses.isEmpty()) {
        if (!start.otherBuild.isEmpty()) offerOtherBuild(start.otherBuild);
        if (!start.inBackground) openStudio();
        if (!start.inBackground && !m_desktop.isSeen()) throw Declined(isUnseen());
        co_return start.isHeadless ? m_viewModel.phones().pairingInvitation() : QString();
    }
    std::vector<Operation> opened = openAll(start, left);
    QStringList answers;
    bool isFailure = false;
    // Waits in the order of the addresses, so the answers come out in that order. An error is
    // noted, and the rest are still awaited.
    for (Operation& operation : opened) {
        try {
            answers.append(Platform::Terminal::message((co_await operation).text));
        } catch (const std::exception& error) {
            answers.append(Platform::Terminal::message(Platform::errorText(error)));
            isFailure = true;
        }
    }
    answers.removeAll(QString());
    // One failure fails the whole start, but its text still holds the answers of those that
    // succeeded.
    if (isFailure) throw Platform::Error(answers.join(u'\n'));
    co_return answers.join(u'\n');
}

// What the interface passes over in silence, a terminal is told.
static QString nothingDone(const QString& shown) {
    return vexoText("Nothing was done for {0}", "{0} için bir şey yapılmadı", {shown});
}
static QString nothingDone(const VMStudioViewModel& studio, const QUrl& address, const VMURLCommand& command) {
    const bool isStack = command.action == VMURLCommand::Action::bootStack;
    const QString& name = command.nameOrID;
    const bool isThere =
        isStack ? studio.stackManager().findStack(name).has_value() : studio.findMachine(name).has_value();
    // Only a name that was given and isn't found gets a text of its own; otherwise the general one
    // is used.
    if (name.isEmpty() || isThere) return nothingDone(address.toString());
    return isStack ? vexoText("There is no stack '{0}'.", "'{0}' adında bir yığın yok.", {name})
                   : vexoText("There is no machine '{0}'.", "'{0}' adında bir makine yok.", {name});
}

QList<QUuid> VexoVMAppDelegate::machinesMeant(const VMURLCommand& command) const {
    using enum VMURLCommand::Action;
    switch (command.action) {
    case installPlugin:
    case startPlugin:
    case stopPlugin: return {}; // a machine may have the same name
    // An unknown stack yields an empty spec, and so no machines.
    case bootStack: return m_viewModel.stackManager().findStack(command.nameOrID).value_or(VMStackSpec()).machineIDs;
    default: break;
    }
    const auto machine = command.nameOrID.isEmpty() ? std::nullopt : m_viewModel.findMachine(command.nameOrID);
    return machine ? QList{machine->id} : QList<QUuid>();
}

// A script's next line counts on what this one has asked for. Returns what it can't count on.
QCoro::Task<QString> VexoVMAppDelegate::settled(VMURLCommand::Action action, QUuid id) {
    using enum VMURLCommand::Action;
    // A stop has settled once the machine has shut down. The actions that start something go on
    // below; for others there is nothing to wait for.
    if (action == stop) co_await m_viewModel.hasShutDown(id);
    if (action != start && action != startHeadless && action != launchBurner && action != bootStack)
        co_return QString();
    if (m_viewModel.bootsLater(id)) co_return QString(); // which the answer says
    co_await m_viewModel.guests().hasAlias(id);
    const VMRuntimeStatus status = m_viewModel.status(id);
    // A paused machine counts as not running, whatever isActive says of it.
    const bool goesOn = facts(status.state).isActive && status.state != VMRunState::paused;
    // A machine that is no longer known isn't reported as one that doesn't run.
    if (const auto machine = m_viewModel.machine(id); machine && !goesOn) {
        QString text = vexoText("'{0}' isn't running.", "'{0}' çalışmıyor.", {machine->name});
        if (const auto& why = status.lastErrorMessage) text += u' ' + *why;
        throw Platform::Error(text);
    }
    co_return m_viewModel.whatPortsLack(id);
}

// Side by side: one that has no system is waited for in vain.
QCoro::Task<QStringList> VexoVMAppDelegate::allSettled(VMURLCommand::Action action, QList<QUuid> machines) {
    std::vector<QCoro::Task<QString>> ends;
    // QCoro tasks start when they are called, so all machines are waited for at the same time; the
    // loop below only collects the results.
    for (const QUuid& id : machines) ends.push_back(settled(action, id));
    QStringList lacks, problems;
    for (auto& end : ends) {
        QString lack;
        // Turns an exception into a value, so that one machine's failure doesn't leave the others
        // unread. A lack may be an empty string, which open() removes.
        const auto failure = co_await Platform::Failure::of(std::move(end), &lack);
        failure ? problems << failure.text() : lacks << lack;
    }
    if (!problems.isEmpty()) throw Platform::Error(problems.join(u'\n'));
    co_return lacks;
}

Operation VexoVMAppDelegate::open(QUrl address, bool isConfirmed, std::stop_token left) {
    const QString shown = address.toDisplayString(QUrl::PreferLocalFile);
    if (address.isLocalFile()) {
        openStudio();
        const QString path = address.toLocalFile();
        try {
            const Outcome outcome = co_await m_viewModel.reported(
                m_viewModel.openFile(path, isConfirmed ? Asker::confirmedLink : Asker::person));
            if (outcome.text.isEmpty() && !m_desktop.isSeen()) throw Declined(isUnseen()); // it opened the wizard
            co_return outcome;
        } catch (const Declined& declined) {
            // A refusal that says why is passed on as it is; an empty one gets a text, since a
            // terminal would show nothing.
            if (!declined.text().isEmpty()) throw;
            throw Declined(nothingDone(shown));
        }
    }
    auto command = VMURLCommand::parse(address);
    if (command) command->isConfirmed = isConfirmed;
    if (command && command->requiresStudioWindow()) openStudio();
    if (!VMURLCommand::isUnderstood(address)) {
        // A link that parses but isn't fully understood is still handed to the view model, without
        // waiting for it. The caller gets the refusal in either case.
        if (command) Platform::spawn(m_viewModel.announced(m_viewModel.handleURLCommand(*command)));
        throw Declined(vexoText("VexoVM doesn't understand {0}", "VexoVM şunu anlamıyor: {0}", {shown}));
    }
    const QList<QUuid> meant = machinesMeant(*command);
    try {
        // The report is tied to a machine only if exactly one is meant: for none, or for a stack
        // of three, the ID stays null.
        const QUuid id = meant.size() == 1 ? meant.first() : QUuid();
        Outcome outcome = co_await m_viewModel.reported(m_viewModel.handleURLCommand(*command, left), id);
        QStringList texts{outcome.text, outcome.lacks};
        // Awaited within this address's turn, so that a "start" which follows a "stop" finds the
        // machine shut down.
        texts << co_await allSettled(command->action, meant);
        texts.removeAll(QString());
        outcome.text = texts.join(u'\n');
        // A burner launch is left out because it also starts a machine, and so does something even
        // where nobody sees the window.
        const bool onlyShows = command->requiresStudioWindow() && command->action != VMURLCommand::Action::launchBurner;
        if (onlyShows && outcome.text.isEmpty() && !m_desktop.isSeen()) throw Declined(isUnseen());
        // This has to come after the check above, which relies on the text still being empty.
        if (outcome.text.isEmpty()) outcome.text = vexoText("Done.", "Tamam.");
        if (const QString names = command->passedOver.join(", "); !names.isEmpty()) // perhaps misspelt
            outcome.text +=
                u'\n' + vexoText("Passed over in the link: {0}", "Bağlantıda dikkate alınmayan: {0}", {names});
        co_return outcome;
    } catch (const Declined& declined) {
        if (!declined.text().isEmpty()) throw;
        throw Declined(nothingDone(m_viewModel, address, *command));
    }
}

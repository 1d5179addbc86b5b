/*
 * Runs one x86_64 guest in a QEMU process, from the command line to the exit status. boot joins
 * the network first, since its options belong on the command line, then has planLaunch look over
 * disks, discs and folders in the background, starts the process and tells it to go on. From then
 * on orders go out as monitor commands, while changes come back through the callbacks of
 * m_process. So m_isPaused follows what QEMU reports, m_isShuttingDown what was asked for, and
 * state() combines the two. After the exit, lastStatus judges the stored m_exit.
 */
#include "VexoVMCore/Emulation/QEMUSession.h"
#include "Platform/Desktop/Display.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "Platform/Virtualization/GuestHost.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include "VexoVMCore/Runtime/FolderForGuest.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"

using namespace Platform;
using namespace Qt::StringLiterals;

namespace {

// What only the disks can say of a run.
struct LaunchPlan {
    QStringList arguments, refusedFolders, missingDisks;
    std::vector<GuestGround::Found> discs; // until QEMU has them open
    // Handed on to the session, which keeps the copy until the guest has ended.
    std::shared_ptr<QTemporaryDir> sharedFolder;
    Acceleration acceleration = Acceleration::none;
};

// The first that exists and fits: such a machine takes only one.
void shareFolder(LaunchPlan& plan, VMMachineSpec& machine, const QString& storageRoot, const std::stop_token& stop) {
    using namespace VZConfigurationBuilder;
    // Has to come before the loop, whose std::exchange empties the machine's list. If no folder
    // can be used the list stays empty, and buildArguments adds no drive for one.
    plan.refusedFolders = absentFolders(machine.sharedFolders);
    for (const SharedFolder& folder : foldersThere(buildSharedDirectoryMap(std::exchange(machine.sharedFolders, {})))) {
        try {
            plan.sharedFolder = folderForGuest(folder.path, storageRoot, stop);
            machine.sharedFolders = {{.hostPath = plan.sharedFolder->path()}};
            return;
        } catch (const Error& error) {
            // Once a stop is asked for, the error isn't held against the folder and no further
            // folder is tried.
            if (stop.stop_requested()) return;
            plan.refusedFolders += error.text();
        }
    }
}

// Works on copies, so dropping absent disks and swapping paths leaves the session's specSnapshot
// as it was. All these changes must be made before buildArguments reads the machine.
LaunchPlan planLaunch(VMMachineSpec machine, QEMUEmulationEngine::CommandLineOptions options, std::stop_token stop) {
    LaunchPlan plan;
    plan.missingDisks = VZConfigurationBuilder::dropAbsentDisks(machine);
    shareFolder(plan, machine, QFileInfo(machine.bundlePath).path(), stop);
    for (std::optional<QString>* disc : {&machine.isoInstallerPath, &machine.cloudInitSeedISOPath})
        if (*disc && !(*disc)->isEmpty()) *disc = plan.discs.emplace_back(**disc).path();
    plan.acceleration = MachineLimits::acceleration(GuestArchitecture::x86_64);
    options.accelerated = plan.acceleration == Acceleration::available;
    // Left empty otherwise, which makes the processor a plain "max" in buildArguments.
    if (options.accelerated && machine.guestOS == VMGuestOS::windows)
        options.windowsFeatures = HostProcessor::windowsFeatures();
    if (machine.enableAudio) options.soundDriver = HostSound::driver();
    // The socket's name comes from the machine's id, so an earlier run may have left a file there.
    // boot has set the path.
    QFile::remove(*options.qmpSocketPath);
    plan.arguments = QEMUEmulationEngine::buildArguments(machine, options);
    return plan;
}

// QEMU's window is as large as the display that the guest chooses, by itself 1280 × 800, and can't be scrolled.
QStringList displayThatFits() {
    if (!roomForOtherPrograms) return {};
    const QSize room = roomForOtherPrograms();
    // The integer division rounds the width down to a multiple of 8, the height stays as it is:
    // room for 1100 × 700 gives 1096 × 700, and room for 1920 × 1080 gives 1280 × 800.
    return {u"-global"_s, u"VGA.xres=%1"_s.arg(qMin(1280, room.width()) / 8 * 8), u"-global"_s,
            u"VGA.yres=%1"_s.arg(qMin(800, room.height()))};
}

} // namespace

// The path of a Unix socket must fit in about a hundred bytes, so only the first 8 hex digits of
// the id go into it: 1234abcd-… gives vexovm-qmp-1234abcd.sock.
QEMUSession::QEMUSession(const VMMachineSpec& machine, VMStartOptions options, QString program)
    : VMSession(machine, options)
    , m_program(std::move(program))
    , m_socketPath(Files::temporary() + u"/vexovm-qmp-%1.sock"_s.arg(machine.id.toString(QUuid::Id128).left(8))) {
    m_process.onPause = [this](bool paused) { setPaused(paused); };
    m_process.onReset = [this] { reportReset(); };
}

std::optional<NetworkCard> QEMUSession::networkCard() const { return MachineNetwork::card(specSnapshot); }

QCoro::Task<> QEMUSession::boot() {
    report(u"Booting x86_64 VM…"_s);
    // buildArguments adds "-serial stdio" on the same condition, so the two have to change
    // together.
    co_await prepare(options.headless || specSnapshot.enableSerialConsole);
    QEMUEmulationEngine::CommandLineOptions commandLine{.headless = options.headless, .qmpSocketPath = m_socketPath};
    // Moves the main and the extra disks to the workspace, while installer, seed and shared folder
    // keep their own paths.
    if (options.burner) commandLine.workspaceOverride = burnerWorkspace();
    if (const auto card = networkCard()) {
        NetworkLink& network =
            m_process.joinNetwork({GuestArchitecture::x86_64, *card, QEMUEmulationEngine::networkName});
        network.onAddress = [this](const QString& address) { guestUses(address); };
        commandLine.sharedNetwork = network.sharedNetworkOptions();
    }
    LaunchPlan plan = co_await inBackground(planLaunch, specSnapshot, commandLine, stop());
    m_outcome.refusedFolders = plan.refusedFolders;
    m_outcome.missingDisks = plan.missingDisks;
    m_outcome.acceleration = plan.acceleration;
    m_sharedFolder = std::move(plan.sharedFolder);
    mustGoOn();
    // The plan lives in this frame until launch is through, and with it the discs whose paths are
    // on the command line.
    try {
        co_await launch(plan.arguments + (options.headless ? QStringList() : displayThatFits()));
    } catch (const Error& error) {
        mustGoOn();
        QString complaint = error.text();
        // Each disc gets the text that the one before it returned, so several explanations can add
        // up.
        for (const GuestGround::Found& disc : plan.discs) complaint = disc.explained(complaint);
        throw QEMUEngineError::launchFailed(complaint);
    }
}

QCoro::Task<> QEMUSession::launch(QStringList arguments) {
    co_await m_process.launch({.program = m_program,
                               .arguments = arguments,
                               .monitorSocket = m_socketPath,
                               .console = serialConsole(),
                               .complainsOnConsole = true});
    // Added to what planLaunch found missing, not put in its place. The disks go to pci.0, the
    // root bus of the "pc" machine, and "cont" follows only when they have been dealt with.
    m_outcome.missingDisks += co_await m_process.addRemoteDisks(
        VZConfigurationBuilder::networkDisks(specSnapshot, burnerWorkspace()), [](qsizetype) { return u"pci.0"_s; });
    co_await m_process.command(u"cont"_s);
}

QCoro::Task<> QEMUSession::untilGuestEnds() {
    m_exit = co_await m_process.exit();
    // The lambda holds its own reference, so the folder's object lasts until the deletion in the
    // background is done.
    if (m_sharedFolder) co_await inBackground([folder = m_sharedFolder] { folder->remove(); });
}

// Waits for the exit before removing the socket's file, as QEMU may use it until then.
QCoro::Task<> QEMUSession::pullPlug() {
    m_process.stop();
    co_await m_process.exit();
    QFile::remove(m_socketPath);
}

// Does nothing when already paused. The flag isn't set here: setPaused does that when QEMU reports
// the change, which comes before the command's answer, so it is up to date on return.
QCoro::Task<> QEMUSession::pause() {
    if (!m_isPaused && co_await Failure::of(m_process.command(u"stop"_s)))
        throw QEMUEngineError::qmpCommandFailed(
            vexoText("Could not pause QEMU over QMP socket.", "QEMU, QMP soketi üzerinden duraklatılamadı."));
}

QCoro::Task<> QEMUSession::resume() {
    if (m_isPaused && co_await Failure::of(m_process.command(u"cont"_s)))
        throw QEMUEngineError::qmpCommandFailed(
            vexoText("Could not resume QEMU over QMP socket.", "QEMU, QMP soketi üzerinden sürdürülemedi."));
}

// A paused guest can't react to its power button, so it is resumed first; when it runs, resume()
// does nothing. The flag is set before that, which keeps setPaused from reporting "Running" in the
// midst of a shutdown. If either step fails, the process is stopped instead.
QCoro::Task<> QEMUSession::pressPowerButton() {
    m_isShuttingDown = true;
    report(u"Sending ACPI graceful shutdown via QMP…"_s);
    if (co_await Failure::of(resume()) || co_await Failure::of(m_process.pressPowerButton()))
        m_process.stop();
}

// The reply's content is dropped: what counts is that QEMU replies.
QCoro::Task<> QEMUSession::answer() { co_await m_process.command(u"query-status"_s); }

// QEMU tells of every change before it answers the command for it.
void QEMUSession::setPaused(bool paused) {
    // The flag is stored even while the machine isn't up, but nothing is reported then. A repeated
    // event changes nothing and is dropped too.
    if (std::exchange(m_isPaused, paused) == paused || !isUp()) return;
    if (paused) {
        // state() looks at this flag before m_isPaused, so a guest that halts during its shutdown
        // would otherwise show as stopping.
        m_isShuttingDown = false; // for as long as it stands still
        reportPause(u"QEMU x86_64 Paused (QMP)"_s, m_process.driveError());
    } else if (!m_isShuttingDown) {
        report(u"QEMU x86_64 Running (PID %1)"_s.arg(m_process.pid()));
    }
}

VMRunState QEMUSession::state() const {
    if (!isUp()) return VMRunState::starting;
    return m_isShuttingDown ? VMRunState::stopping : m_isPaused ? VMRunState::paused : VMRunState::running;
}

QString QEMUSession::runningMessage() const { return u"QEMU x86_64 BIOS Running (PID %1)"_s.arg(m_process.pid()); }

VMRuntimeStatus QEMUSession::lastStatus(bool workspaceRemoved) const {
    VMRuntimeStatus end{.consoleStatusMessage = workspaceRemoved ? u"QEMU Burner deleted."_s : u"QEMU stopped."_s};
    // A process that was told to stop may end with a signal or a code other than 0, so a bad exit
    // is an error only when no stop was asked for.
    if (!m_exit.ok() && !isStopAsked()) {
        end.state = VMRunState::error;
        // A signal goes before the code: killed by signal 9, the text says 9; ended by itself with
        // code 1, it says 1.
        end.lastErrorMessage = m_process.wasKilledForMemory()
                                   ? m_process.errorText()
                                   : vexoText("QEMU exited with status {0}", "QEMU {0} durum koduyla sonlandı",
                                              {m_exit.signal ? m_exit.signal : m_exit.code});
    }
    return end;
}

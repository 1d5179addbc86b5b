#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include "Platform/Virtualization/MonitorConnection.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoVMCore/Console/VMSerialConsoleBridge.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include <QCoroTimer>
#include <QDir>
#include <csignal>

using namespace std::chrono_literals;
using Platform::ChildProcess;
using Platform::MonitorConnection;
using Platform::MonitorError;

namespace {

// What one run uses of the host. The guest's files are its own until the last copy of this is gone.
struct RunFiles {
    VMMachineClaim claim;
    std::optional<QString> burnerWorkspace;
    std::optional<QString> firmwareCode, firmwareVariables;
    QStringList refusedFolders;
    QString soundDriver;
};

void discardWorkspace(const std::optional<QString>& workspace) {
    if (workspace) QDir(*workspace).removeRecursively();
}

void openFirmware(RunFiles& files, const QString& folder) {
    const auto firmware = QEMUEmulationEngine::locateOVMFFirmware();
    if (!firmware) return;
    files.firmwareCode = firmware->codePath;
    if (!firmware->varsTemplatePath) return;
    const QString variables = folder + QStringLiteral("/qemu-edk2-vars.fd");
    try {
        if (!QFile::exists(variables))
            Platform::Files::replace(variables, Platform::Files::read(*firmware->varsTemplatePath));
        files.firmwareVariables = variables;
    } catch (const Platform::Files::Error&) {
        // The guest boots without it too, and forgets its boot entries.
    }
}

// The guest sees a shared folder as a disk of half a gigabyte. QEMU wouldn't start with one that doesn't fit.
bool fitsOnSharedDisk(const QString& folder) {
    const auto qemuImg = VexoBinaryLocator::locate(QStringLiteral("qemu-img"));
    return !qemuImg ||
           VexoProcessRunner::run(*qemuImg, {QStringLiteral("info"), QStringLiteral("fat:ro:") + folder}).exitCode == 0;
}

RunFiles openFiles(const VMMachineSpec& machine, bool burner, std::stop_token stop) {
    RunFiles files{.claim = VMMachineClaim::takeForStart(machine.bundlePath),
                   .soundDriver = QEMUEmulationEngine::soundDriver()};
    if (burner) files.burnerWorkspace = DiskAndAPFSSnapshotEngine::prepareBurnerClone(files.claim, machine, {stop, {}});
    try {
        if (machine.bootMode == VMBootMode::efi)
            openFirmware(files, files.burnerWorkspace.value_or(machine.bundlePath));
        for (const VMSharedFolder& folder : machine.sharedFolders) {
            if (!QFile::exists(folder.hostPath)) continue;
            if (fitsOnSharedDisk(folder.hostPath)) break; // it takes only one
            files.refusedFolders += folder.hostPath;
        }
        if (stop.stop_requested()) throw VMDiskWorkStopped();
    } catch (...) {
        discardWorkspace(files.burnerWorkspace);
        throw;
    }
    return files;
}

} // namespace

struct QEMUEmulationEngine::Session {
    QUuid vmID;
    StartOptions options;
    std::stop_source start; // given up when it is stopped
    std::optional<RunFiles> files;
    QString socketPath;
    QDateTime startedAt;
    bool isPaused = false, isStopping = false;
    std::unique_ptr<VMSerialConsoleBridge> console;
    std::unique_ptr<ChildProcess> process;
    std::unique_ptr<MonitorConnection> monitor;

    // QEMU answers at once, but for a pause that first writes what the disks still hold back.
    QFuture<QJsonValue> execute(const char* command) { return monitor->execute(QString::fromLatin1(command), {}, 30s); }
    QString runningMessage(const QString& firmware = {}) const {
        return QStringLiteral("QEMU x86_64 %1Running (PID %2)").arg(firmware).arg(process->pid());
    }
};

QEMUEmulationEngine::QEMUEmulationEngine() = default;

QEMUEmulationEngine::~QEMUEmulationEngine() {
    for (auto& starting : m_starting) starting.request_stop();
    for (const auto& session : std::as_const(m_sessions)) {
        session->monitor.reset();
        session->console.reset();
        session->process->stop();
    }
}

// Starts QEMU and waits until it answers: by then it has accepted its disks, its ports and its screen.
QCoro::Task<> QEMUEmulationEngine::launch(SessionPointer session, QString program, VMMachineSpec machine) {
    const RunFiles& files = *session->files;
    machine.sharedFolders.removeIf([&](const auto& folder) { return files.refusedFolders.contains(folder.hostPath); });
    const CommandLineOptions options{
        .workspaceOverride = files.burnerWorkspace,
        .headless = session->options.headless,
        .ovmfCodePath = files.firmwareCode,
        .ovmfVarsPath = files.firmwareVariables,
        .qmpSocketPath = session->socketPath,
        .accelerated = Platform::MachineLimits::isAccelerated(Platform::GuestArchitecture::x86_64),
        .soundDriver = files.soundDriver,
    };
    ChildProcess::Options child{
        .program = program, .arguments = buildArguments(machine, options), .signalWhenApplicationEnds = SIGKILL};
    const auto complaints = std::make_shared<QByteArray>(); // the child's thread writes them until it has ended
    if (const auto& console = session->console) {
        child.input = console->guestInput();
        child.output.descriptor = child.error.descriptor = console->guestOutput();
    } else {
        child.error.handler = [complaints](const QByteArray& text) { *complaints = (*complaints + text).right(4096); };
    }
    QFile::remove(session->socketPath);
    try {
        session->process = std::make_unique<ChildProcess>(child);
    } catch (const ChildProcess::Error& error) {
        throw QEMUEngineError::launchFailed(error.text());
    }

    const QDeadlineTimer limit(30s);
    while (!session->monitor) {
        try {
            session->monitor = co_await MonitorConnection::open(session->socketPath, 500ms);
            continue;
        } catch (const MonitorError&) {
        }
        if (session->process->isRunning() && !limit.hasExpired() && !session->start.stop_requested()) continue;
        session->process->stop();
        co_await session->process->exit();
        if (session->start.stop_requested()) throw VMDiskWorkStopped();
        if (session->console) session->console->close();
        const QString text = session->console ? session->console->currentOutput() : QString::fromUtf8(*complaints);
        throw QEMUEngineError::launchFailed(text.trimmed().section(u'\n', -1));
    }
}

QCoro::Task<> QEMUEmulationEngine::start(VMMachineSpec machine, StartOptions options) {
    const QUuid id = machine.id;
    if (m_sessions.contains(id) || m_starting.contains(id)) co_return;
    const auto program = locateQEMUX86Binary();
    if (!program) throw QEMUEngineError::qemuNotInstalled();

    const auto alive = m_lifetime.token();
    const auto session = std::make_shared<Session>();
    session->vmID = id;
    session->options = options;
    session->socketPath = Platform::Files::temporary() + QStringLiteral("/vexovm-qmp-") +
                          id.toString(QUuid::WithoutBraces).left(8) + QStringLiteral(".sock");
    m_starting.insert(id, session->start);
    const auto started = qScopeGuard([this, alive, id] {
        if (alive) m_starting.remove(id);
    });

    auto opening = Platform::inBackground(openFiles, machine, options.burner, session->start.get_token());
    session->files = co_await opening;
    std::exception_ptr problem;
    try {
        if (options.headless || machine.enableSerialConsole) {
            session->console = std::make_unique<VMSerialConsoleBridge>();
            session->console->onOutputUpdate = [this, alive, id](const QString& text) {
                if (alive && onSerialOutput) onSerialOutput(id, text);
            };
        }
        co_await launch(session, *program, machine);
        if (!alive) throw VMDiskWorkStopped();
    } catch (...) {
        problem = std::current_exception();
    }
    if (problem) {
        session->process.reset();
        co_await release(session);
        std::rethrow_exception(problem);
    }

    session->startedAt = QDateTime::currentDateTimeUtc();
    session->monitor->onEvent = [this, session = session.get()](const QString& event, const QJsonObject&) {
        // The guest's own window can pause it too, and a full disk does.
        if (event == QStringLiteral("STOP")) setPaused(*session, true);
        if (event == QStringLiteral("RESUME")) setPaused(*session, false);
    };
    m_sessions.insert(id, session);
    Platform::spawn(watch(session));

    const RunFiles& files = *session->files;
    QString message = session->runningMessage(files.firmwareCode ? QStringLiteral("UEFI ") : QStringLiteral("BIOS "));
    for (const QString& folder : files.refusedFolders)
        message += QStringLiteral(" · %1 is too large to share").arg(folder);
    report(*session, VMRunState::running, message);
}

// Leaves nothing of a run behind. Whoever hears of its end may open the machine's files.
QCoro::Task<> QEMUEmulationEngine::release(SessionPointer session) {
    if (session->console) session->console->close();
    QFile::remove(session->socketPath);
    auto discarding = Platform::inBackground(discardWorkspace, session->files->burnerWorkspace);
    co_await discarding;
    session->files.reset();
}

QCoro::Task<> QEMUEmulationEngine::watch(SessionPointer session) {
    const auto alive = m_lifetime.token();
    const ChildProcess::Exit exit = co_await session->process->exit();
    co_await release(session);
    if (!alive) co_return;

    m_sessions.remove(session->vmID);
    const int status = exit.signal ? exit.signal : exit.code;
    VMRuntimeStatus ended{.state = status == 0 ? VMRunState::stopped : VMRunState::error};
    if (status != 0) ended.lastErrorMessage = QStringLiteral("QEMU exited with status %1").arg(status);
    ended.consoleStatusMessage =
        session->options.burner ? QStringLiteral("QEMU Burner deleted.") : QStringLiteral("QEMU stopped.");
    if (onStatusChange) onStatusChange(session->vmID, ended);
}

void QEMUEmulationEngine::report(const Session& session, VMRunState state, const QString& message) {
    if (!onStatusChange) return;
    onStatusChange(session.vmID, {.state = state,
                                  .isBurnerSession = session.options.burner,
                                  .isHeadless = session.options.headless,
                                  .startedAt = session.startedAt,
                                  .consoleStatusMessage = message});
}

void QEMUEmulationEngine::setPaused(Session& session, bool paused) {
    if (std::exchange(session.isPaused, paused) == paused || session.isStopping) return;
    paused ? report(session, VMRunState::paused, QStringLiteral("QEMU x86_64 Paused (QMP)"))
           : report(session, VMRunState::running, session.runningMessage());
}

QCoro::Task<> QEMUEmulationEngine::pause(QUuid vmID) {
    const SessionPointer session = m_sessions.value(vmID);
    if (!session || session->isPaused) co_return;
    const auto alive = m_lifetime.token();
    try {
        co_await session->execute("stop");
    } catch (const MonitorError&) {
        throw QEMUEngineError::qmpCommandFailed(QStringLiteral("Could not pause QEMU over QMP socket."));
    }
    if (alive) setPaused(*session, true);
}

QCoro::Task<> QEMUEmulationEngine::resume(QUuid vmID) {
    const SessionPointer session = m_sessions.value(vmID);
    if (!session || !session->isPaused) co_return;
    const auto alive = m_lifetime.token();
    try {
        co_await session->execute("cont");
    } catch (const MonitorError&) {
        throw QEMUEngineError::qmpCommandFailed(QStringLiteral("Could not resume QEMU over QMP socket."));
    }
    if (alive) setPaused(*session, false);
}

QCoro::Task<> QEMUEmulationEngine::powerDown(SessionPointer session) {
    try {
        if (session->isPaused) co_await session->execute("cont"); // a paused guest doesn't hear the button
        co_await session->execute("system_powerdown");
        co_return;
    } catch (const MonitorError&) {
    }
    session->process->signal(SIGTERM);
}

void QEMUEmulationEngine::stop(const QUuid& vmID, bool force) {
    if (const auto starting = m_starting.find(vmID); starting != m_starting.end()) starting->request_stop();
    const SessionPointer session = m_sessions.value(vmID);
    if (!session) return;
    if (force) {
        session->process->signal(SIGKILL);
        return;
    }
    session->isStopping = true;
    report(*session, VMRunState::stopping, QStringLiteral("Sending ACPI graceful shutdown via QMP…"));
    Platform::spawn(powerDown(session));
}

QCoro::Task<> QEMUEmulationEngine::stopAll(std::chrono::milliseconds grace) {
    const auto alive = m_lifetime.token();
    for (auto& starting : m_starting) starting.request_stop();
    for (const QUuid& vmID : m_sessions.keys()) stop(vmID);
    const QDeadlineTimer limit(grace);
    for (bool killed = false; alive && !(m_sessions.isEmpty() && m_starting.isEmpty());) {
        if (!killed && limit.hasExpired()) {
            for (const auto& session : std::as_const(m_sessions)) session->process->stop(2s);
            killed = true;
        }
        co_await QCoro::sleepFor(20ms);
    }
}

void QEMUEmulationEngine::sendSerialLine(const QUuid& vmID, const QString& line) {
    if (const auto session = m_sessions.value(vmID); session && session->console) session->console->sendLine(line);
}

void QEMUEmulationEngine::sendSerialCtrlC(const QUuid& vmID) {
    if (const auto session = m_sessions.value(vmID); session && session->console) session->console->sendCtrlC();
}

void QEMUEmulationEngine::clearSerialOutput(const QUuid& vmID) {
    if (const auto session = m_sessions.value(vmID); session && session->console) session->console->clearOutput();
}

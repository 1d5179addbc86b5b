// How a session begins, runs and ends.
#include "VexoVMCore/Runtime/ActiveSession.h"
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Runtime/VZConfigError.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <QDir>

using namespace Platform;
using namespace Qt::StringLiterals;

namespace {

// A machine's saved memory fits its disks only as they were. So it is put away before the guest can write to them:
// otherwise a crash would leave both, and the next start would bring yesterday's memory to today's disks.
class SavedMemory {
public:
    explicit SavedMemory(const VMMachineSpec& machine)
        : m_path(machine.savedStatePath())
        , m_folder(burnerSessionsFolder(machine)) {}

    void putAside() const {
        if (!QFileInfo::exists(m_path)) return;
        Files::makeFolder(m_folder);
        Files::moveOver(m_path, aside());
    }
    void bringBack() const {
        if (QFileInfo::exists(aside())) Files::moveOver(aside(), m_path);
    }
    void remove() const {
        QFile::remove(aside());
        QDir().rmdir(m_folder); // only when it is empty
    }

private:
    QString aside() const { return m_folder + u"/saved-memory"_s; }
    QString m_path, m_folder;
};

bool removeWorkspace(const QString& path) {
    const bool removed = QDir(path).removeRecursively();
    QDir().rmdir(QFileInfo(path).path());
    return removed;
}

} // namespace

VMRunState VMRuntimeController::ActiveSession::state() const {
    if (isStarting) return VMRunState::starting;
    if (isHibernating) return VMRunState::savingState;
    switch (virtualMachine->state()) {
    case State::paused:
    case State::resuming: return VMRunState::paused;
    case State::stopping:
    case State::stopped: return VMRunState::stopping;
    default: return isShuttingDown ? VMRunState::stopping : VMRunState::running;
    }
}

VMRuntimeStatus VMRuntimeController::ActiveSession::status(const QString& message) const {
    return {.state = state(),
            .isBurnerSession = options.burner,
            .isHeadless = options.headless,
            .guestIPAddress = resolvedGuestIP,
            .hotPluggedISOName = hotPluggedISOName,
            .startedAt = startedAt.isValid() ? std::optional(startedAt) : std::nullopt,
            .consoleStatusMessage = message};
}

QCoro::Task<> VMRuntimeController::Private::run(std::shared_ptr<Private> self, Session session) {
    const QUuid id = session->specSnapshot.id;
    auto& virtualMachine = session->virtualMachine;
    const Failure failure = co_await Failure::of(self->boot(session));
    if (!failure) {
        session->isStarting = false;
        self->report(*session, session->options.burner     ? u"Burner Sandbox Active (Auto-Shred on Exit)"_s
                               : session->options.headless ? u"Running Headless"_s
                                                           : u"Running"_s);
        session->started.finish();
        while (virtualMachine->state() != ActiveSession::State::stopped) co_await session->changed;
    }

    if (virtualMachine) {
        co_await virtualMachine->stop(); // one that failed halfway
        virtualMachine->onStateChange = nullptr;
        virtualMachine->onStop = nullptr;
        virtualMachine->onAddress = nullptr;
    }
    bool workspaceRemoved = false;
    if (!session->burnerWorkspace.isEmpty())
        workspaceRemoved = co_await inBackground(removeWorkspace, session->burnerWorkspace);
    if (session->serialBridge) session->serialBridge->close();
    if (self->owner) self->owner->portForwardEngine.stopAll(id);
    session->claim.reset(); // whoever hears of the end may have the machine
    self->sessions.remove(id);

    const bool wasStopped = session->stop.stop_requested();
    VMRuntimeStatus end{.consoleStatusMessage = workspaceRemoved ? u"Burner clone securely deleted."_s : u"Stopped"_s};
    if (session->isHibernated) {
        end.state = VMRunState::hibernated;
        end.consoleStatusMessage = u"RAM state saved — click Boot for instant <2s resume."_s;
    } else if (failure && !wasStopped) {
        end = {.state = VMRunState::error,
               .isBurnerSession = session->options.burner,
               .isHeadless = session->options.headless,
               .lastErrorMessage = failure.text()};
    } else if (session->failure && !wasStopped) {
        end.state = VMRunState::error;
        end.lastErrorMessage = session->failure;
    }
    if (self->owner && self->owner->onStatusChange) self->owner->onStatusChange(id, end);
    if (failure) {
        session->started.setException(failure.exception());
        session->started.finish();
    }
    session->ended.finish();
}

static void mustGoOn(const std::stop_source& stop) {
    if (stop.stop_requested()) throw Error(u"The virtual machine was stopped while it started."_s);
}

QCoro::Task<> VMRuntimeController::Private::boot(Session session) {
    const VMMachineSpec& machine = session->specSnapshot;
    bool restores = co_await inBackground(&VMMachineSpec::hasHibernatedState, machine);
    restores &= session->options.restoreHibernationIfPresent && !session->options.burner;
    report(*session, restores                  ? u"Restoring saved RAM state (<2s resume)…"_s
                     : session->options.burner ? u"Preparing instant APFS Burner clone…"_s
                                               : u"Booting Apple Silicon VM…"_s);
    co_await prepare(session);
    mustGoOn(session->stop);

    auto& virtualMachine = *session->virtualMachine;
    if (session->options.burner) {
        co_await virtualMachine.start();
    } else {
        const SavedMemory memory(machine);
        const Failure failure = co_await Failure::of(launch(session, restores));
        if (failure) { // the disks are as they were
            co_await inBackground(&SavedMemory::bringBack, memory);
            failure.rethrow();
        }
        co_await inBackground(&SavedMemory::remove, memory);
    }
    mustGoOn(session->stop);
    if (virtualMachine.state() == ActiveSession::State::stopped)
        throw Error(session->failure.value_or(u"The guest ended while it started."_s));
}

// Lets the guest go on where its memory was saved, or else boots it.
QCoro::Task<> VMRuntimeController::Private::launch(Session session, bool restores) {
    const VMMachineSpec& machine = session->specSnapshot;
    const SavedMemory memory(machine);
    auto& virtualMachine = *session->virtualMachine;
    if (restores) {
        Failure failure = co_await Failure::of(virtualMachine.restoreState(machine.savedStatePath()));
        mustGoOn(session->stop);
        if (!failure) {
            co_await inBackground(&SavedMemory::putAside, memory);
            mustGoOn(session->stop);
            failure = co_await Failure::of(virtualMachine.resume());
        }
        if (!failure) co_return;
        qWarning("%s starts afresh: %s", qPrintable(machine.name), qPrintable(failure.text()));
        co_await virtualMachine.stop();
    }
    co_await inBackground(&SavedMemory::putAside, memory);
    mustGoOn(session->stop);
    co_await virtualMachine.start();
}

// All that comes before the guest's first instruction.
QCoro::Task<> VMRuntimeController::Private::prepare(Session session) {
    const VMMachineSpec& machine = session->specSnapshot;
    session->claim = co_await inBackground(VMMachineClaim::takeForStart, machine.bundlePath);
    if (session->options.burner) {
        const VMDiskWork work{.stop = session->stop.get_token()};
        session->burnerWorkspace =
            co_await inBackground(DiskAndAPFSSnapshotEngine::prepareBurnerClone, *session->claim, machine, work);
    }
    VZConfigurationBuilder::Run run{.workspaceOverride = session->burnerWorkspace,
                                    .isBurnerSession = session->options.burner};
    if (machine.enableSerialConsole) {
        session->serialBridge = std::make_unique<VMSerialConsoleBridge>();
        session->serialBridge->onOutputUpdate = [this, id = machine.id](const QString& text) {
            if (owner && owner->onSerialOutput) owner->onSerialOutput(id, text);
        };
        run.serialConsole = SerialConsole{session->serialBridge->guestInput(), session->serialBridge->guestOutput()};
    }
    const auto configuration = co_await inBackground(VZConfigurationBuilder::buildConfiguration, machine, run);
    session->startedAt = QDateTime::currentDateTimeUtc();
    session->virtualMachine = std::make_shared<VirtualMachine>(configuration);
    session->virtualMachine->onStateChange = [this, &session = *session](auto state) {
        virtualMachineChanged(session, state);
    };
    session->virtualMachine->onStop = [&session = *session](const std::optional<QString>& error) {
        session.failure = error;
    };
    session->virtualMachine->onAddress = [this, &session = *session](const QString& address) {
        if (setAddress(session, address) && owner && owner->onGuestAddress)
            owner->onGuestAddress(session.specSnapshot.id, address);
    };
}

void VMRuntimeController::Private::virtualMachineChanged(ActiveSession& session, ActiveSession::State state) const {
    session.changed.wake();
    if (session.isStarting || session.isHibernating) return;
    if (state == ActiveSession::State::paused) report(session, u"Paused"_s);
    if (state == ActiveSession::State::running) {
        session.isShuttingDown = false;
        report(session, u"Running"_s);
    }
}

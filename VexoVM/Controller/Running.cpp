// What is asked of a machine while it runs.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

static bool isRunningOrPaused(const VMRuntimeStatus& status) {
    return status.state == VMRunState::running || status.state == VMRunState::paused;
}

// Runs a task for its yes or no: an exception ends up in errorBanner and as false, so callers need
// no try of their own. True also means that the studio still exists, which is why they may set
// statusBanner right after it without checking a token.
QCoro::Task<bool> VMStudioViewModel::Private::succeeds(QCoro::Task<> operation) {
    const auto alive = lifetime.token();
    // Emptied before each task, so that an error found afterwards belongs to this one and not to
    // an earlier one.
    studio.errorBanner = std::nullopt;
    try {
        co_await std::move(operation);
        co_return bool(alive);
    } catch (const std::exception& error) {
        // The studio may have gone during the wait; its banner is touched only while the token
        // holds.
        if (alive) studio.errorBanner = Platform::errorText(error);
        co_return false;
    }
}

QCoro::Task<> VMStudioViewModel::hibernateMachine(QUuid id) {
    const auto machine = this->machine(id);
    if (!machine) co_return;
    const bool isSaved = co_await m->succeeds(runtimeController.hibernate(id));
    if (isSaved)
        statusBanner =
            vexoText("'" + machine->name + "' hibernated (RAM saved to disk for instant <2s resume).",
                     "'" + machine->name + "' hazırda beklemeye alındı (RAM diske kaydedildi, <2 sn devam).");
}

bool VMStudioViewModel::Private::isEmulated(const QUuid& id) const {
    const auto machine = studio.machine(id);
    return machine && machine->architecture == VMArchitecture::x86_64QEMU;
}

QCoro::Task<> VMStudioViewModel::togglePause(QUuid id) {
    // In any other state, such as starting or stopped, there is nothing to toggle, and the request
    // is dropped without a message.
    if (!isRunningOrPaused(status(id))) co_return;
    const bool pauses = status(id).state == VMRunState::running;
    // Named first: GCC 12 would destroy the choice twice within co_await.
    auto change = m->isEmulated(id) ? (pauses ? qemuEngine.pause(id) : qemuEngine.resume(id))
                                    : (pauses ? runtimeController.pause(id) : runtimeController.resume(id));
    co_await m->succeeds(std::move(change));
}

QCoro::Task<> VMStudioViewModel::forceStop(QUuid id) {
    // The emulator's stop isn't awaited and doesn't pass through succeeds(), so this branch leaves
    // errorBanner as it was.
    if (m->isEmulated(id))
        qemuEngine.stop(id, true);
    else
        co_await m->succeeds(runtimeController.forceStop(id));
}

// The host gets back what the guest has deleted, if the guest is quick about it.
static QCoro::Task<> trimBriefly(QString address, QString username, QString command) {
    // Shared by the timer and the trim; whichever ends first wakes the waiter. The flag is kept
    // beside the wakeup so that the loop can tell a finished race from a mere wakeup, and needn't
    // wait if it is already over.
    struct Race {
        bool isOver = false;
        Platform::Wakeup wakeup;
        void end() {
            isOver = true;
            wakeup.wake();
        }
    };
    // Shared ownership, because the loser calls end() after this function has returned. If the
    // command takes 10 s, the wait is over at 4 s, and the trim still finds its Race at 10 s.
    const auto race = std::make_shared<Race>();
    // Everything comes in as a parameter, not a capture: a coroutine keeps its parameters in its
    // frame, while captures would die with this lambda when the function returns, and the trim may
    // run longer.
    const auto trim = [](std::shared_ptr<Race> race, QString address, QString username,
                         QString command) -> QCoro::Task<> {
        try {
            co_await VMGuestSSHExecEngine::runCommand(address, username, 22, command);
        } catch (const std::exception&) {
            // It is shut down in any case.
        }
        race->end();
    };
    QTimer::singleShot(std::chrono::seconds(4), qApp, [race] { race->end(); });
    // Spawned and not awaited, or a guest that doesn't answer would hold up the shutdown beyond
    // the four seconds.
    Platform::spawn(trim(race, address, username, command));
    while (!race->isOver) co_await race->wakeup;
}

// Goes through up to three steps: resume a paused machine, trim a Linux guest that wants it, then
// ask it to shut down. Each wait may outlast the studio or the run, so both are checked again
// before the next step.
QCoro::Task<> VMStudioViewModel::gracefulShutdown(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    // A snapshot from before any resume. The trim's condition reads it, so a machine that was
    // paused is resumed and then shut down without a trim.
    const VMRuntimeStatus status = this->status(id);
    if (status.state == VMRunState::paused) { // it wouldn't hear the request
        co_await togglePause(id);
        // The resume may have failed, with its error in the banner. The live state decides, not
        // the snapshot.
        if (!alive || this->status(id).state != VMRunState::running) co_return;
    }
    if (machine->autoReclaimSSDOnShutdown && machine->guestOS == VMGuestOS::linux &&
        status.state == VMRunState::running && !status.isBurnerSession && status.guestIPAddress) {
        statusBanner =
            vexoText("Running `fstrim` inside '" + machine->name + "' to release deleted blocks before shutting down…",
                     "'" + machine->name +
                         "' kapatılmadan önce silinen blokları serbest bırakmak için `fstrim` "
                         "çalıştırılıyor…");
        co_await trimBriefly(*status.guestIPAddress, machine->sshUsername,
                             DiskAndAPFSSnapshotEngine::renderGuestTrimCommand(machine->guestOS));
        if (!alive || !facts(this->status(id).state).isActive) co_return; // it may have gone by itself
    }
    if (m->isEmulated(id))
        qemuEngine.stop(id);
    else
        co_await m->succeeds(runtimeController.requestGracefulShutdown(id));
}

// Carries out the close setting, or asks where it names neither action. Only a running or paused
// machine is handled.
QCoro::Task<> VMStudioViewModel::requestInteractiveClose(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine || !isRunningOrPaused(status(id))) co_return;
    const bool canHibernate = machine->architecture != VMArchitecture::x86_64QEMU && !status(id).isBurnerSession;
    const VMConsoleCloseBehavior behavior = settings->consoleCloseBehavior;
    // Emulated machines and burner sessions can't be hibernated here, so they are shut down
    // whatever the setting says, and no question is asked.
    if (!canHibernate || behavior == VMConsoleCloseBehavior::shutdown) {
        co_await gracefulShutdown(id);
        co_return;
    }
    if (behavior == VMConsoleCloseBehavior::hibernate) {
        co_await hibernateMachine(id);
        co_return;
    }

    Platform::Alert alert;
    alert.message = vexoText("Hibernate '" + machine->name + "' before closing?",
                             "'" + machine->name + "' kapatılıyor — Hazırda bekletilsin mi?");
    alert.information =
        vexoText("Hibernating saves the VM's full RAM state to disk so it resumes in under 2 seconds next time, or "
                 "choose Shut Down for a full guest power off.",
                 "Hazırda bekletme, VM'in tüm RAM durumunu diske kaydederek bir sonraki açılışta 2 saniyeden kısa "
                 "sürede devam etmenizi sağlar; tamamen kapatmak için Düzenli Kapat seçebilirsiniz.");
    // The order matters: the answer is read by position below, 0 for hibernating and 1 for
    // shutting down. Cancel is 2 and matches neither, so the machine runs on.
    alert.buttons = {{.title = vexoText("Hibernate (Save RAM)", "Hazırda Beklet (RAM Kaydet)")},
                     {.title = vexoText("Shut Down VM", "Düzenli Kapat (Shut Down)")},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    desktop.activate();
    const Platform::AlertAnswer answer = co_await desktop.ask(alert);
    // The question may have stood for long; the machine may have ended by itself in the meantime.
    if (!alive || !isRunningOrPaused(status(id))) co_return;
    if (answer.button == 0) co_await hibernateMachine(id);
    if (answer.button == 1) co_await gracefulShutdown(id);
}

QCoro::Task<> VMStudioViewModel::hibernateAllRunningMachines() {
    const auto alive = m->lifetime.token();
    // IDs are collected first, since the list of active machines changes as each one is
    // hibernated.
    QList<QUuid> ids;
    for (const auto& machine : activeRunningMachines())
        if (machine.architecture != VMArchitecture::x86_64QEMU && !status(machine.id).isBurnerSession)
            ids.append(machine.id);
    // succeeds() empties errorBanner before it runs a task, so if the first machine fails and the
    // second is saved, the first error would be lost. They are gathered here and shown together at
    // the end, one to a line.
    QStringList problems;
    for (const QUuid& id : ids) {
        co_await hibernateMachine(id);
        if (!alive) co_return;
        if (const auto problem = *errorBanner) problems.append(*problem);
    }
    if (!problems.isEmpty()) errorBanner = problems.join(u'\n');
}

QCoro::Task<> VMStudioViewModel::hotPlugISOPanel(QUuid id) {
    const auto alive = m->lifetime.token();
    Platform::OpenPanel panel;
    panel.extensions = {QStringLiteral("iso"), QStringLiteral("img"), QStringLiteral("dmg")};
    const QStringList files = co_await desktop.chooseFiles(panel);
    // An empty list means that nothing was chosen. Of several files, only the first is attached.
    if (!alive || files.isEmpty()) co_return;
    const bool isAttached = co_await m->succeeds(runtimeController.attachHotPlugISO(id, files.first()));
    const QString name = QFileInfo(files.first()).fileName();
    if (isAttached) statusBanner = vexoText("Hot-plugged USB ISO: " + name, "Çalışırken ISO takıldı: " + name);
}

QCoro::Task<> VMStudioViewModel::detachHotPlugISO(QUuid id) {
    const bool isDetached = co_await m->succeeds(runtimeController.detachHotPlugISO(id));
    if (isDetached) statusBanner = vexoText("Ejected hot-plugged USB ISO.", "Takılı USB ISO çıkarıldı.");
}

void VMStudioViewModel::sendSerialLine(const QUuid& id, const QString& line) {
    m->isEmulated(id) ? qemuEngine.sendSerialLine(id, line) : runtimeController.sendSerialLine(id, line);
}
void VMStudioViewModel::sendSerialCtrlC(const QUuid& id) {
    m->isEmulated(id) ? qemuEngine.sendSerialCtrlC(id) : runtimeController.sendSerialCtrlC(id);
}
void VMStudioViewModel::clearSerialOutput(const QUuid& id) {
    m->isEmulated(id) ? qemuEngine.clearSerialOutput(id) : runtimeController.clearSerialOutput(id);
}

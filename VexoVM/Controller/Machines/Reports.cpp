// What the engines report, and what follows from it.
#include "VexoVM/Controller/Guests/SharedMounts.h"
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Studio.h"

void VMStudioViewModel::Private::listenToEngines() {
    for (VMEngine* engine : studio.engines) {
        engine->onStatusChange = [this](const QUuid& id, const VMRuntimeStatus& status) {
            machineReported(id, status);
        };
        engine->onSerialOutput = [this](const QUuid& id, const QString& text) { studio.serialBuffers.set(id, text); };
        engine->onGuestAddress = [this](const QUuid& id, const QString& address) { guestHasAddress(id, address); };
        engine->onGuestReset = [this](const QUuid& id) { studio.events.guestWasReset.post(id); };
        engine->onMountsLost = [this](const QUuid& id) { Platform::spawn(mountSharesAgain(studio, id)); };
    }
}

// For whoever looks up yesterday's. A failure is logged where it is announced.
static void logTurn(VexoAppLogger& logger, const QString& name, VMRunState before, VMRunState now) {
    if (now == before) return;
    const bool wasUp = facts(before).isActive;
    if (now == VMRunState::running && before == VMRunState::starting) logger.info("'" + name + "' has started.", "vm");
    if (now == VMRunState::hibernated && wasUp) logger.info("'" + name + "' was hibernated.", "vm");
    if (now == VMRunState::stopped && wasUp) logger.info("'" + name + "' has ended.", "vm");
}

void VMStudioViewModel::Private::machineReported(const QUuid& id, const VMRuntimeStatus& status) {
    const VMRuntimeStatus before = studio.runStates.engineReported(id, status);
    const bool isActive = facts(status.state).isActive;
    const bool hasFailedToStart = !isActive && before.state == VMRunState::starting; // whoever started it tells that
    if (const QString problem = status.lastErrorMessage.value_or(QString()); !problem.isEmpty() && !hasFailedToStart) {
        const bool hasDied = !isActive && facts(before.state).isActive;
        const QString name = studio.machine(id).value_or(VMMachineSpec()).name;
        // Why it stands still ends with that. What it said before it ended stays.
        VMNews news{.text = problem, .machine = id};
        if (status.state == VMRunState::paused) {
            news.holds = whileItsStateLasts(studio, id);
            studio.refreshDiskAndHibernationCache(); // whoever looks for room sees what each machine takes by now
        } else if (isActive) {
            news.holds = whileUp(studio, id);
        } else if (hasDied) {
            news.text.prepend(vexoText("'{0}' stopped unexpectedly: ", "'{0}' beklenmedik biçimde durdu: ", {name}));
        }
        studio.warn(news);
    }
    logTurn(studio.logger, studio.machine(id).value_or(VMMachineSpec()).name, before.state, status.state);
    studio.events.statusChanged.post(id, before);
    if (!isActive) machineCameToRest(id, before);
    if (isActive != facts(before.state).isActive) {
        studio.persist(); // what a kill would cost
        pollAtOnce();
    }
    studio.publishTelemetry();
}

void VMStudioViewModel::Private::guestHasAddress(const QUuid& id, const QString& address) {
    if (!facts(studio.runStates.reported(id).state).isActive) return;
    studio.runStates.guestHasAddress(id, address);
    publishPortForwards(); // they begin with it
    studio.events.guestHasAddress.post(id, address);
}

void VMStudioViewModel::Private::machineCameToRest(const QUuid& id, const VMRuntimeStatus& before) {
    if (studio.onCloseConsoleWindow) studio.onCloseConsoleWindow(id);
    studio.portForwardMetrics.remove(id);
    // Until now it could write its disk: that tells an outdated copy from the machine itself.
    if (const auto machine = studio.machine(id); machine && before.startedAt && !before.isBurnerSession) {
        studio.updateMachine(id, [](VMMachineSpec& machine) { machine.lastBootedAt = Platform::currentSecond(); });
        Platform::inBackground(MovedBundles::wasUsed, *machine);
    }
    studio.events.machineCameToRest.post(id, before);
    studio.refreshDiskAndHibernationCache();
}

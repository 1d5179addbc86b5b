// What follows when a drive comes or goes.
#include "Platform/Foundation/DriveAnswers.h"
#include "VexoVM/Controller/Studio.h"

// Nothing while its drive can't tell, as one in the network that still wakes.
static std::optional<bool> hasDisk(const VMMachineSpec& machine) {
    try {
        Platform::mustAnswer(machine.diskImagePath());
        return Platform::hasFile(machine.diskImagePath());
    } catch (const Platform::Files::Error&) {
        return {};
    }
}

// One after another, so that they don't all fight for the host at once. Nobody may be there: none waits for an answer.
QCoro::Task<> VMStudioViewModel::Private::startMarkedMachines() {
    QList<QUuid> marked;
    for (const auto& machine : *studio.machines) {
        if (!machine.autoStartOnAppLaunch) continue;
        marked.append(machine.id);
        Platform::driveAnswers(machine.diskImagePath(), std::chrono::seconds(0)); // all are asked at once
    }
    if (marked.isEmpty()) co_return;

    const auto pause = std::chrono::seconds(1);
    co_await QCoro::sleepFor(pause);
    for (const QUuid& id : marked) {
        if (isQuitting()) co_return;
        const auto machine = studio.machine(id);
        if (!machine || facts(studio.status(id).state).isActive) continue;
        if (co_await Platform::inBackground(hasDisk, *machine) != true) {
            Platform::spawn(startWithItsDrive(id));
            continue;
        }
        co_await studio.announced(studio.startMachine(id, {.by = Asker::launch}), id);
        co_await QCoro::sleepFor(pause);
    }
}

// One on USB comes only some seconds after the login, and a server in the network may need minutes after a power cut.
// Nobody else waits for them.
QCoro::Task<> VMStudioViewModel::Private::startWithItsDrive(QUuid id) {
    co_await studio.announced(studio.startMachine(id, {.by = Asker::launch}), id); // tells what is wrong
    bootLater.insert(id);
    const auto ended = atExit([this, id] { bootLater.remove(id); });
    bool hasChanged = false;
    Platform::Wakeup news;
    const auto lookAgain = [&] {
        hasChanged = true;
        news.wake();
    };
    const Platform::MountWatch mounts(lookAgain);
    QTimer pause; // no mount tells that a drive can
    pause.setSingleShot(true);
    pause.callOnTimeout(lookAgain);
    const auto before = studio.machine(id);
    for (;;) {
        const auto machine = studio.machine(id);
        if (!machine || !machine->autoStartOnAppLaunch || isQuitting()) co_return;
        // Whoever has shut it down since may be copying it.
        if (facts(studio.status(id).state).isActive || machine->lastBootedAt != before->lastBootedAt) co_return;
        const auto isWhole = co_await Platform::inBackground(hasDisk, *machine);
        if (isWhole == true) break;
        if (!isWhole) pause.start(std::chrono::seconds(10));
        while (!std::exchange(hasChanged, false)) co_await news;
    }
    if (!bootLater.contains(id)) co_return;
    co_await studio.announced(studio.startMachine(id, {.by = Asker::launch}), id);
}

// What follows when a drive comes or goes.
#include "Platform/Foundation/DriveAnswers.h"
#include "VexoVM/Controller/Studio.h"

// One after another, so that they don't all fight for the host at once. Nobody may be there: none waits for an answer.
QCoro::Task<> VMStudioViewModel::Private::startMarkedMachines() {
    QList<QUuid> marked;
    for (const auto& machine : *studio.machines)
        if (machine.autoStartOnAppLaunch) marked.append(machine.id);
    if (marked.isEmpty()) co_return;

    const auto pause = std::chrono::seconds(1);
    co_await QCoro::sleepFor(pause);
    for (const QUuid& id : marked) {
        if (isQuitting()) co_return;
        const auto machine = studio.machine(id);
        if (!machine || facts(studio.status(id).state).isActive) continue;
        const bool isWhole = co_await Platform::inBackground(hasDisk, *machine);
        co_await studio.announced(studio.startMachine(id, {.by = Asker::launch}), id);
        if (!isWhole) Platform::spawn(startWithItsDrive(id));
        co_await QCoro::sleepFor(pause);
    }
}

bool VMStudioViewModel::Private::hasDisk(const VMMachineSpec& machine) {
    return Platform::isThere(machine.diskImagePath());
}

// One on USB comes only some seconds after the login.
QCoro::Task<> VMStudioViewModel::Private::startWithItsDrive(QUuid id) {
    bool hasChanged = false;
    Platform::Wakeup news;
    const Platform::MountWatch mounts([&] {
        hasChanged = true;
        news.wake();
    });
    for (;;) {
        const auto machine = studio.machine(id);
        if (!machine || !machine->autoStartOnAppLaunch || isQuitting()) co_return;
        if (facts(studio.status(id).state).isActive) co_return;
        if (co_await Platform::inBackground(hasDisk, *machine)) break;
        while (!std::exchange(hasChanged, false)) co_await news;
    }
    co_await studio.announced(studio.startMachine(id, {.by = Asker::launch}), id);
}

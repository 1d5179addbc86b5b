// What is done before the host runs out of memory, for as long as a guest runs.
#include "VexoVM/Controller/Studio.h"
#include <QCoroTimer>

QCoro::Task<> VMStudioViewModel::Private::guardMemory() {
    isGuardingMemory = true;
    const auto ended = atExit([this] { isGuardingMemory = false; });
    while (studio.runningCount() > 0 && !isQuitting()) {
        const auto memory = Platform::HostMemory::sample();
        const HostMemoryGuard::Step step = memoryGuard.next(memory);
        // A guest that is slow to answer keeps nobody from looking after the others.
        if (step == HostMemoryGuard::Step::pause) Platform::spawn(pauseLargestGuest());
        if (step == HostMemoryGuard::Step::reclaim) Platform::spawn(reclaimMemory());
        co_await QCoro::sleepFor(HostMemoryGuard::untilNextLook(memory));
    }
}

// A quarter more with every step, for as long as the pressure lasts, but never more than half of a guest's memory.
QCoro::Task<> VMStudioViewModel::Private::reclaimMemory() {
    const bool isAtWork = sinceReclaim.isValid() && !sinceReclaim.hasExpired(3'000); // a guest needs a moment for it
    if (!studio.settings->autoReclaimRAMUnderPressure || isAtWork) co_return;
    sinceReclaim.start();
    int count = co_await studio.runtimeController.reclaimIdleRAMUnderHostPressure(0.75);
    if (count == 0) count = co_await studio.runtimeController.reclaimIdleRAMUnderHostPressure(0.5);
    if (count == 0) co_return;
    if (sinceReclaimWasTold.isValid() && !sinceReclaimWasTold.hasExpired(60'000)) co_return;
    sinceReclaimWasTold.start();
    studio.tell(vexoText(
        "Memory Pressure Guard (≥88%): Auto-reclaimed 25% idle RAM from {0} VM(s) back to the host.",
        "Bellek Baskısı Koruması (≥%88): {0} VM'den boşta duran RAM'in %25'i ana makineye iade edildi.", {count}));
}

QCoro::Task<> VMStudioViewModel::Private::pauseLargestGuest() {
    std::optional<VMMachineSpec> largest;
    for (const VMMachineSpec& machine : studio.activeRunningMachines())
        if (studio.status(machine.id).state == VMRunState::running &&
            (!largest || machine.memoryGB > largest->memoryGB))
            largest = machine;
    if (largest) co_await Platform::Failure::of(studio.engine(largest->id).pauseForMemory(largest->id));
}

// Paused for want of memory, it takes a little more each time that it runs on, and in the end the kernel ends it.
QCoro::Task<> VMStudioViewModel::Private::resume(QUuid id) {
    const auto isPaused = [this, id] { return studio.status(id).state == VMRunState::paused; };
    const auto why = studio.status(id).lastErrorMessage;
    if (why && memoryGuard.isShort(Platform::HostMemory::sample()))
        throw Refused(*why, {.machine = id, .holds = isPaused});
    co_await studio.engine(id).resume(id);
    if (why) co_await QCoro::sleepFor(std::chrono::milliseconds(500)); // a drive that is still full halts it again
}

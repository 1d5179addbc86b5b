// What is done before the host runs out of memory, for as long as a guest runs.
#include "VexoVM/Controller/Shared/MachineConditions.h"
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
        if (step == HostMemoryGuard::Step::reclaim) Platform::spawn(reclaimMemory(false));
        if (step == HostMemoryGuard::Step::reclaimMore) Platform::spawn(reclaimMemory(true));
        co_await QCoro::sleepFor(HostMemoryGuard::untilNextLook(memory));
    }
}

// A quarter of a guest's memory, at most once a minute. Half of it only where guests would soon have to be paused.
QCoro::Task<> VMStudioViewModel::Private::reclaimMemory(bool isUrgent) {
    const qint64 rest = isUrgent ? 3'000 : 60'000; // a guest needs a moment for it
    if (!studio.settings->autoReclaimRAMUnderPressure || (sinceReclaim.isValid() && !sinceReclaim.hasExpired(rest)))
        co_return;
    const QElapsedTimer before = sinceReclaim;
    sinceReclaim.start();
    const int count = co_await studio.runtimeController.reclaimIdleRAMUnderHostPressure(isUrgent ? 0.5 : 0.75);
    if (count == 0)
        sinceReclaim = before;
    else
        studio.tell(
            vexoText("Memory Pressure Guard (≥88%): Auto-reclaimed {1}% idle RAM from {0} VM(s) back to the host.",
                     "Bellek Baskısı Koruması (≥%88): {0} VM'den boşta duran RAM'in %{1}'i ana makineye iade edildi.",
                     {count, isUrgent ? 50 : 25}));
}

QCoro::Task<> VMStudioViewModel::Private::pauseLargestGuest() {
    // A memory that came back, maybe from somebody else's archive, may be larger than the record says.
    const auto size = [this](const VMMachineSpec& machine) {
        const auto guest = studio.runtimeController.virtualMachine(machine.id);
        return std::max(qint64(machine.memoryGB) << 30, guest ? guest->memoryTaken() : 0);
    };
    std::optional<VMMachineSpec> largest;
    for (const VMMachineSpec& machine : studio.activeRunningMachines())
        if (studio.status(machine.id).state == VMRunState::running && !beingPaused.contains(machine.id) &&
            (!largest || size(machine) > size(*largest)))
            largest = machine;
    if (!largest) co_return;
    // QEMU answers once its drive has taken what the guest wrote, and never if the guest keeps it busy.
    beingPaused.insert(largest->id);
    const auto ended = atExit([this, id = largest->id] { beingPaused.remove(id); });
    co_await Platform::Failure::of(studio.engine(largest->id).pauseForMemory(largest->id));
}

// Paused for want of memory, it takes a little more each time that it runs on, and in the end the kernel ends it.
QCoro::Task<> VMStudioViewModel::Private::resume(QUuid id) {
    const auto why = studio.status(id).lastErrorMessage;
    if (why && memoryGuard.isShort(Platform::HostMemory::sample()))
        throw Refused(*why, {.machine = id, .holds = whileItsStateLasts(studio, id)});
    co_await studio.engine(id).resume(id);
    if (why) co_await QCoro::sleepFor(std::chrono::milliseconds(500)); // a drive that is still full halts it again
}

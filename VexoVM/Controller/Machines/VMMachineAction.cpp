#include "VexoVM/Controller/Machines/VMMachineAction.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"

namespace {

using Studio = VMStudioViewModel;
using Machine = const VMMachineSpec&;
using Status = const VMRuntimeStatus&;

bool always(Machine, Status) { return true; }
bool isAtRest(Machine, Status status) { return !facts(status.state).isActive; }
bool isActive(Machine, Status status) { return facts(status.state).isActive; }
bool isLive(Machine, Status status) { return status.isLive(); }
bool isHibernated(Machine, Status status) { return status.state == VMRunState::hibernated; }
// The emulator of x86-64 machines brings a window of its own, and can neither save them nor plug into them.
bool isNative(Machine machine) { return machine.architecture != VMArchitecture::x86_64QEMU; }
bool hasConsole(Machine machine, Status status) { return status.isLive() && isNative(machine); }
bool canHibernate(Machine machine, Status status) {
    return status.isLive() && !status.isBurnerSession && isNative(machine);
}
bool canHotPlug(Machine machine, Status status) { return status.state == VMRunState::running && isNative(machine); }

template<Operation (Studio::*operation)(QUuid)> Operation call(Studio& studio, QUuid id) {
    return (studio.*operation)(id);
}

QString nextSnapshotName(const Studio& studio, QUuid id, const QString& stem) {
    return stem + u' ' + QString::number(studio.requireMachine(id).snapshots.size() + 1);
}
Operation takeQuickSnapshot(Studio& studio, QUuid id) {
    co_return co_await studio.createSnapshot(id, nextSnapshotName(studio, id, QStringLiteral("Quick Snapshot")), {});
}
Operation takeLiveSnapshot(Studio& studio, QUuid id) {
    co_return co_await studio.captureLiveRAMAndDiskSnapshot(id,
                                                            nextSnapshotName(studio, id, QStringLiteral("Snapshot")));
}

Operation askAndDiscardMemory(Studio& studio, QUuid id) {
    const QString name = studio.requireMachine(id).name;
    co_await studio.confirmLoss(
        vexoText("Discard the saved RAM state of '" + name + "'?", "'" + name + "' kayıtlı RAM durumu silinsin mi?"),
        vexoText("What wasn't saved inside the guest is lost, as if its power had been cut.",
                 "Misafir sistemde kaydedilmemiş her şey, elektriği kesilmiş gibi kaybolur."),
        vexoText("Discard", "Sil"));
    co_return co_await studio.discardHibernatedState(id);
}

Operation askAndDelete(Studio& studio, QUuid id) {
    const QString name = studio.requireMachine(id).name;
    // One that runs isn't deleted: the studio says so itself.
    if (!facts(studio.status(id).state).isActive)
        co_await studio.confirmLoss(
            vexoText("Delete '" + name + "'?", "'" + name + "' silinsin mi?"),
            vexoText("Its disks, snapshots and saved memory are erased. This can't be undone.",
                     "Diskleri, anlık görüntüleri ve kayıtlı belleği silinir. Bu işlem geri alınamaz."),
            vexoText("Delete VM", "VM'i Sil"));
    co_return co_await studio.deleteMachine(id);
}

Operation openBundleFolder(Studio& studio, QUuid id) {
    studio.desktop.open(QUrl::fromLocalFile(studio.requireMachine(id).bundlePath));
    co_return {};
}

struct ActionRow {
    bool (*isAvailable)(Machine, Status);
    Operation (*run)(Studio&, QUuid);
};

ActionRow rowOf(VMMachineAction::Kind kind) {
    using enum VMMachineAction::Kind;
    switch (kind) {
    case start: return {isAtRest, call<&Studio::startMachine>};
    case startHeadless: return {isAtRest, [](Studio& s, QUuid id) { return s.startMachine(id, {.headless = true}); }};
    case startBurner: return {isAtRest, [](Studio& s, QUuid id) { return s.startMachine(id, {.burner = true}); }};
    case openConsole: return {hasConsole, call<&Studio::openConsole>};
    case togglePause: return {isLive, call<&Studio::togglePause>};
    case hibernate: return {canHibernate, call<&Studio::hibernateMachine>};
    case shutDown: return {isLive, call<&Studio::gracefulShutdown>};
    case close: return {isLive, call<&Studio::requestInteractiveClose>};
    case forceStop: return {isActive, call<&Studio::forceStop>};
    case quickSnapshot: return {isAtRest, takeQuickSnapshot};
    case liveSnapshot: return {always, takeLiveSnapshot};
    case discardMemory: return {isHibernated, askAndDiscardMemory};
    case mountISO: return {always, call<&Studio::pickISOForMachine>};
    case hotPlugISO: return {canHotPlug, call<&Studio::hotPlugISOPanel>};
    case sendFiles: return {isLive, [](Studio&, QUuid) { return notAvailableYet("guest tools", "misafir araçları"); }};
    case installGuestTools:
        return {always, [](Studio&, QUuid) { return notAvailableYet("guest tools", "misafir araçları"); }};
    case rename: return {always, call<&Studio::promptRenameMachine>};
    case clone: return {always, call<&Studio::cloneMachine>};
    case revealBundle: return {always, openBundleFolder};
    case remove: return {always, askAndDelete};
    }
    Q_UNREACHABLE();
}

} // namespace

bool VMMachineAction::isAvailable() const {
    const auto machine = m_studio->machine(m_id);
    return machine && rowOf(m_kind).isAvailable(*machine, m_studio->status(m_id));
}

Operation VMMachineAction::run() const { return rowOf(m_kind).run(*m_studio, m_id); }

void VMMachineAction::operator()() const { m_studio->request(run()); }

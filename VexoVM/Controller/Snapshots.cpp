#include "Platform/Foundation/Files.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/NewFile.h"
#include "VexoVMCore/Disks/Unrecorded.h"

using Use = VMMachineClaim::Use;

static QStringList filesOf(const QList<VMSnapshot>& snapshots, const VMMachineSpec& machine) {
    QStringList files;
    for (const VMSnapshot& snapshot : snapshots) files += DiskAndAPFSSnapshotEngine::snapshotFiles(snapshot, machine);
    return files;
}

QCoro::Task<> VMStudioViewModel::createSnapshot(QUuid id, QString name, QString notes) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    if (facts(status(id).state).isActive) {
        errorBanner = vexoText("Stop or Hibernate the VM before taking a consistent APFS snapshot.",
                               "Tutarlı APFS snapshot için önce VM'i durdurun veya Hazırda Beklet'e alın.");
        co_return;
    }
    const auto copy = [name, notes](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work) {
        return DiskAndAPFSSnapshotEngine::createSnapshot(claim, machine, name, notes, work);
    };
    const auto copied = co_await m->workOnFiles(
        id, Use::snapshot, copy,
        vexoText("Taking a snapshot of '" + machine->name + "'…", "'" + machine->name + "' snapshot'ı alınıyor…"));
    if (!copied) co_return;

    VMSnapshot snapshot = copied->result;
    QList<VMSnapshot> excess;
    updateMachine(id, [&](VMMachineSpec& machine) {
        snapshot.parentSnapshotID = machine.activeSnapshotID; // the one from before may have been deleted meanwhile
        machine.snapshots.prepend(snapshot);
        machine.activeSnapshotID = snapshot.id;
        excess = DiskAndAPFSSnapshotEngine::enforceAutoSnapshotRetention(machine);
    });
    const QStringList made = filesOf({snapshot}, *machine), old = filesOf(excess, *machine);
    co_await Platform::inBackground(Unrecorded::mark, old);
    if (!alive) co_return;
    const bool isStored = co_await m->isStored(made);
    if (!alive) co_return;
    const auto remove = [old] { Unrecorded::remove(old); };
    const bool isTidy = co_await m->discard(remove);
    if (!isStored || !isTidy) co_return;
    const QString memory = snapshot.includesLiveRAMState() ? QStringLiteral(" + RAM State") : QString();
    statusBanner = vexoText("APFS snapshot '" + snapshot.name + "' captured (" +
                                (snapshot.usedAPFSClone ? "Zero-Copy CoW" : "Copy") + memory + ").",
                            "APFS snapshot '" + snapshot.name + "' alındı (" +
                                (snapshot.usedAPFSClone ? "Sıfır-Kopya CoW" : "Kopya") + memory + ").");
}

QCoro::Task<> VMStudioViewModel::captureLiveRAMAndDiskSnapshot(QUuid id, QString name) {
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    const VMRunState state = status(id).state;
    if (state == VMRunState::running || state == VMRunState::paused) co_await hibernateMachine(id);
    if (!alive || *errorBanner) co_return; // a snapshot without the memory isn't what was asked for
    co_await createSnapshot(id, name, QStringLiteral("Includes saved RAM hibernation state"));
}

static std::optional<VMSnapshot> find(const VMMachineSpec& machine, const QUuid& snapshotID) {
    const auto found = std::ranges::find(machine.snapshots, snapshotID, &VMSnapshot::id);
    return found == machine.snapshots.end() ? std::nullopt : std::optional(*found);
}

QCoro::Task<> VMStudioViewModel::restoreSnapshot(QUuid snapshotID, QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    const auto snapshot = machine ? find(*machine, snapshotID) : std::nullopt;
    if (!snapshot) co_return;
    const QString name = machine->name, point = snapshot->name;
    MutationGuard guard;
    guard.actionTitleEN = "Roll Back Snapshot";
    guard.actionTitleTR = "Snapshot'a Dönmek";
    guard.detailEN = "'" + name + "' is currently running — stop the VM first before rolling back to '" + point + "'.";
    guard.detailTR = "'" + name + "' şu an çalışıyor — '" + point + "' snapshot'ına dönmeden önce VM'i kapatın.";
    guard.blockHibernated = false;
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;

    struct Restored {
        bool isHibernated;
        qint64 diskSizeGB;
    };
    const auto copy = [snapshot = *snapshot](const VMMachineClaim& claim, const VMMachineSpec& machine,
                                             const VMDiskWork& work) {
        const bool isHibernated = DiskAndAPFSSnapshotEngine::restoreSnapshot(claim, snapshot, machine, work);
        return Restored{isHibernated, diskSizeInGB(machine.diskImagePath())};
    };
    const auto restored = co_await m->workOnFiles(
        id, Use::snapshot, copy,
        vexoText("Rolling back '" + name + "' to '" + point + "'…", "'" + name + "' → '" + point + "' dönülüyor…"));
    if (!restored) co_return;

    const auto [isHibernated, diskSizeGB] = restored->result;
    updateMachine(id, [&](VMMachineSpec& machine) {
        if (find(machine, snapshotID)) machine.activeSnapshotID = snapshotID;
        m->setDiskSize(machine, diskSizeGB);
    });
    if (isHibernated)
        hibernatedVMIDs.insert(id);
    else
        hibernatedVMIDs.remove(id);
    runtimeStatuses.set(id, {.state = isHibernated ? VMRunState::hibernated : VMRunState::stopped});
    refreshDiskAndHibernationCache();
    const bool isStored = co_await m->isStored();
    if (!isStored) co_return;
    statusBanner = vexoText("Rolled back '" + name + "' to '" + point + "'" +
                                (isHibernated ? " (RAM State ready for instant resume)." : "."),
                            "'" + name + "' makinesi '" + point + "' snapshot'ına döndürüldü.");
}

QCoro::Task<> VMStudioViewModel::deleteSnapshot(QUuid snapshotID, QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    const auto snapshot = machine ? find(*machine, snapshotID) : std::nullopt;
    if (!snapshot) co_return;
    if (VMMachineClaim::holder(machine->bundlePath) == Use::exporting) { // its archive shall be whole
        errorBanner = VMMachineBusy(Use::exporting).text();
        co_return;
    }
    const QStringList files = DiskAndAPFSSnapshotEngine::snapshotFiles(*snapshot, *machine);
    co_await Platform::inBackground(Unrecorded::mark, files);
    if (!alive) co_return;
    updateMachine(
        id, [&](VMMachineSpec& machine) { DiskAndAPFSSnapshotEngine::removeSnapshotRecord(machine, snapshotID); });
    const auto remove = [files] { Unrecorded::remove(files); };
    co_await m->discard(remove);
}

QCoro::Task<> VMStudioViewModel::discardHibernatedState(QUuid id) {
    const auto machine = this->machine(id);
    if (!machine) co_return;
    // The next start would go on from a memory that comes back, over a disk that has changed since.
    const auto remove = [](const VMMachineClaim&, const VMMachineSpec& machine, const VMDiskWork&) {
        QFile memory(machine.savedStatePath());
        if (memory.exists() && !memory.remove()) throw Platform::Files::Error(memory.fileName(), memory.errorString());
        syncFolder(machine.bundlePath);
        return true;
    };
    const auto removed = co_await m->workOnFiles(id, Use::growing, remove);
    if (!removed) co_return;
    hibernatedVMIDs.remove(id);
    runtimeStatuses.set(id, {.state = VMRunState::stopped});
    statusBanner = vexoText("Discarded saved RAM state for '" + machine->name + "'.",
                            "'" + machine->name + "' kayıtlı RAM durumu temizlendi.");
}

#include "VexoVM/Controller/Studio.h"

static const QString en = QStringLiteral("snapshots"), tr = QStringLiteral("anlık görüntüler");

QCoro::Task<> VMStudioViewModel::createSnapshot(QUuid id, QString name, QString notes) {
    const auto machine = this->machine(id);
    if (!machine) co_return;
    if (facts(status(id).state).isActive) {
        errorBanner = vexoText("Stop or Hibernate the VM before taking a consistent APFS snapshot.",
                               "Tutarlı APFS snapshot için önce VM'i durdurun veya Hazırda Beklet'e alın.");
        co_return;
    }
    try {
        const auto claim = VMMachineClaim::take(machine->bundlePath, VMMachineClaim::Use::snapshot);
        co_await m->takeSnapshot(claim, id, name, notes);
    } catch (const std::exception& error) {
        errorBanner = Platform::errorText(error);
    }
}

QCoro::Task<> VMStudioViewModel::Private::takeSnapshot(VMMachineClaim claim, QUuid id, QString name, QString notes) {
    const auto alive = lifetime.token();
    const auto machine = studio.machine(id);
    if (!machine) co_return;
    const auto copy = [claim, machine = *machine, name, notes, stop = quitting.get_token()] {
        return DiskAndAPFSSnapshotEngine::createSnapshot(claim, machine, name, notes, {.stop = stop});
    };
    const auto busy = beBusy();
    try {
        VMSnapshot snapshot = co_await Platform::inBackground(copy);
        if (!alive) co_return;
        QList<VMSnapshot> excess;
        studio.updateMachine(id, [&](VMMachineSpec& machine) {
            snapshot.parentSnapshotID = machine.activeSnapshotID; // another may have been deleted meanwhile
            machine.snapshots.prepend(snapshot);
            machine.activeSnapshotID = snapshot.id;
            excess = DiskAndAPFSSnapshotEngine::enforceAutoSnapshotRetention(machine);
        });
        const auto clean = [excess, machine = *machine] {
            for (const VMSnapshot& old : excess) DiskAndAPFSSnapshotEngine::deleteSnapshotFiles(old, machine);
        };
        Platform::inBackground(clean);
        const QString memory = snapshot.includesLiveRAMState() ? QStringLiteral(" + RAM State") : QString();
        studio.statusBanner = vexoText("APFS snapshot '" + snapshot.name + "' captured (" +
                                           (snapshot.usedAPFSClone ? "Zero-Copy CoW" : "Copy") + memory + ").",
                                       "APFS snapshot '" + snapshot.name + "' alındı (" +
                                           (snapshot.usedAPFSClone ? "Sıfır-Kopya CoW" : "Kopya") + memory + ").");
    } catch (const std::exception& error) {
        if (alive) studio.errorBanner = Platform::errorText(error);
    }
}

QCoro::Task<> VMStudioViewModel::captureLiveRAMAndDiskSnapshot(QUuid, QString) {
    return m->notAvailableYetTask(en, tr);
}
QCoro::Task<> VMStudioViewModel::restoreSnapshot(QUuid, QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::deleteSnapshot(QUuid, QUuid) { return m->notAvailableYetTask(en, tr); }
QCoro::Task<> VMStudioViewModel::discardHibernatedState(QUuid) { return m->notAvailableYetTask(en, tr); }

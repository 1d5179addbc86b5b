#include "VexoVMCore/Disks/BurnerSessions.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include <QDir>
#include <QSet>

namespace DiskAndAPFSSnapshotEngine {

QString prepareBurnerClone(const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work) {
    claim.mustCover(machine.bundlePath);
    const QString id = QUuid::createUuid().toString(QUuid::WithoutBraces).left(8);
    QDir workspace(burnerSessionsFolder(machine) + QStringLiteral("/burner-") + id);
    FileCopies copies;
    copies.add(machine.diskImagePath(), workspace.filePath(QStringLiteral("disk.img")));
    // Without its firmware's boot entries an installed system may not be found.
    for (const QString& file :
         {machine.efiVariableStorePath(), machine.x86VariableStorePath(), machine.macAuxiliaryStoragePath(),
          machine.macHardwareModelPath(), machine.machineIdentifierPath()})
        copies.addIfPresent(file, workspace.filePath(QFileInfo(file).fileName()));
    for (const VMExtraDisk& disk : machine.extraDisks)
        copies.addIfPresent(machine.extraDiskPath(disk), workspace.filePath(QStringLiteral("Disks/") + disk.filename));
    try {
        copies.copy(work);
        copies.commit();
    } catch (...) {
        workspace.removeRecursively();
        throw;
    }
    return workspace.path();
}

static bool hasAnswered(const VMMachineSpec& machine) {
    return Platform::driveAnswers(QFileInfo(machine.bundlePath).path());
}

// By another studio that lists the machine.
static bool isUsedElsewhere(const QString& workspace) {
    try {
        VMMachineClaim::take(workspace, VMMachineClaim::Use::compacting);
        return Unrecorded::isBeingFilled(workspace);
    } catch (const VMMachineBusy&) {
        return true;
    }
}

int sweepOrphanBurnerSessions(const QList<VMMachineSpec>& machines) {
    int removed = 0;
    for (const VMMachineSpec& machine : machines) {
        QDir sessions(burnerSessionsFolder(machine));
        const SavedMemory memory(machine);
        if (!hasAnswered(machine) || (!sessions.exists() && !memory.isAside())) continue;
        try {
            // Whoever starts the machine meanwhile waits a moment, and what runs already has its own workspace here.
            const auto claim = VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::compacting);
            memory.bringBack();
            memory.remove(); // the disks have changed since
            for (const QFileInfo& entry :
                 sessions.entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot))
                if (!isUsedElsewhere(entry.filePath()))
                    removed += entry.isDir() && !entry.isSymLink() ? QDir(entry.filePath()).removeRecursively()
                                                                   : QFile::remove(entry.filePath());
            sessions.rmdir(sessions.path()); // only when it is empty
        } catch (const Platform::Error&) {
            // It is taken, or its drive is read-only. The next launch gets another chance.
        }
    }
    return removed;
}

void sweepUnrecordedFiles(const QString& storageRoot, const QList<VMMachineSpec>& machines) {
    QSet<QString> roots{QDir::cleanPath(storageRoot)};
    QStringList bundles;
    for (const VMMachineSpec& machine : machines) {
        const QFileInfo bundle(QDir::cleanPath(machine.bundlePath));
        bundles += bundle.fileName();
        if (!hasAnswered(machine) || !bundle.isDir()) continue;
        roots += bundle.path();
        QStringList disks, snapshots;
        for (const VMExtraDisk& disk : machine.extraDisks) disks += disk.filename;
        for (const VMSnapshot& snapshot : machine.snapshots)
            for (const QString& file : snapshotFiles(snapshot, machine)) snapshots += QFileInfo(file).fileName();
        Unrecorded::sweepUnfinished(bundle.filePath());
        Unrecorded::sweep(machine.extraDisksDirectory(), disks);
        Unrecorded::sweep(machine.snapshotsDirectory(), snapshots);
    }
    for (const QString& root : roots)
        if (Platform::driveAnswers(root)) Unrecorded::sweep(root, bundles);
}

} // namespace DiskAndAPFSSnapshotEngine

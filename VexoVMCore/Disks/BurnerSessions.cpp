#include "VexoVMCore/Disks/BurnerSessions.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Disks/NewBundle.h"
#include <QDir>

namespace DiskAndAPFSSnapshotEngine {

QString prepareBurnerClone(const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work) {
    claim.mustCover(machine.bundlePath);
    const QString id = QUuid::createUuid().toString(QUuid::WithoutBraces).left(8);
    QDir workspace(burnerSessionsFolder(machine) + QStringLiteral("/burner-") + id);
    FileCopies copies;
    copies.add(machine.diskImagePath(), workspace.filePath(QStringLiteral("disk.img")));
    for (const QString& file : {machine.efiVariableStorePath(), machine.macAuxiliaryStoragePath(),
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

int sweepOrphanBurnerSessions(const QList<VMMachineSpec>& machines) {
    int removed = 0;
    for (const VMMachineSpec& machine : machines) {
        QDir sessions(burnerSessionsFolder(machine));
        for (const QFileInfo& entry :
             sessions.entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot))
            removed += entry.isDir() && !entry.isSymLink() ? QDir(entry.filePath()).removeRecursively()
                                                           : QFile::remove(entry.filePath());
        sessions.rmdir(sessions.path()); // only when it is empty
    }
    return removed;
}

void sweepUnfinishedBundles(const QString& storageRoot, const QList<VMMachineSpec>& machines) {
    QStringList recorded;
    for (const VMMachineSpec& machine : machines) recorded << QDir::cleanPath(machine.bundlePath);
    NewBundle::sweep(storageRoot, recorded);
}

} // namespace DiskAndAPFSSnapshotEngine

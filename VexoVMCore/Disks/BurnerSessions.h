#pragma once
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// What lies here is of no use after its run: every launch empties the folder, and no archive holds it.
inline const QString burnerSessionsName = QStringLiteral("BurnerSessions");
inline QString burnerSessionsFolder(const VMMachineSpec& machine) {
    return machine.bundlePath + u'/' + burnerSessionsName;
}

namespace DiskAndAPFSSnapshotEngine {

// Burner runs boot from a copy of the machine that is thrown away. Returns the copy's folder, laid out like a bundle.
QString prepareBurnerClone(const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work = {});
// At launch: removes the workspaces that an earlier process left, and says how many.
int sweepOrphanBurnerSessions(const QList<VMMachineSpec>& machines);
// At launch: removes the bundles, disks and snapshots that an earlier process was making or deleting when it died. The
// machines are those of an inventory that could be read.
void sweepUnrecordedFiles(const QString& storageRoot, const QList<VMMachineSpec>& machines);

} // namespace DiskAndAPFSSnapshotEngine

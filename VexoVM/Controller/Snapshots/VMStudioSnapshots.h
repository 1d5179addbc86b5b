#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Machines/VMSnapshot.h"

// Earlier states of machines, and the memory of hibernated ones.
class VMStudioSnapshots : public VMStudioCapability {
public:
    explicit VMStudioSnapshots(VMStudioViewModel& studio) : VMStudioCapability(studio) {}

    Operation createSnapshot(QUuid id, QString name, QString notes, VMSnapshotOrigin origin = VMSnapshotOrigin::person);
    static QString takingSnapshot(const QString& name); // what is told meanwhile
    Operation captureLiveRAMAndDiskSnapshot(QUuid id, QString name);
    Operation restoreSnapshot(QUuid snapshotID, QUuid id);
    // Empty when it would come back.
    QCoro::Task<QString> whyMemoryStaysAway(QUuid snapshotID, QUuid id, bool inBranch = false);
    Operation branchNewVMFromSnapshot(QUuid snapshotID, QUuid id, QString customName, Asker by = Asker::person);
    Operation deleteSnapshot(QUuid snapshotID, QUuid id);
    Operation discardHibernatedState(QUuid id);
};

#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Snapshots that are taken by themselves while a machine runs, of which only the newest few are kept.
class VMStudioSmartGuard : public VMStudioCapability {
public:
    explicit VMStudioSmartGuard(VMStudioViewModel& studio);

    // One machine after the other. It tells of failures itself.
    QCoro::Task<> evaluateSmartGuardSnapshotsIfDue(QDateTime now);
    // A guest can keep its QEMU from ever answering: the others wait no longer than this for its snapshot.
    std::chrono::milliseconds patience = std::chrono::minutes(10);

private:
    bool isDue(const VMMachineSpec& machine, const QDateTime& now) const;
    QCoro::Task<> guard(VMMachineSpec machine, QDateTime now); // takes its snapshot, and tells of a failure
    QCoro::Task<> takeSnapshot(VMMachineSpec machine, QString name);

    QHash<QUuid, QDateTime> lastSmartGuardCheckByVM; // the last attempt, whatever came of it
    bool m_isEvaluating = false;
    QSet<QUuid> m_underWay; // machines whose snapshot is being taken: a disk is copied once at a time
};

#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Snapshots that are taken by themselves while a machine runs, of which only the newest few are kept.
class VMStudioSmartGuard : public VMStudioCapability {
public:
    explicit VMStudioSmartGuard(VMStudioViewModel& studio);

    // One machine after the other. It tells of failures itself.
    QCoro::Task<> evaluateSmartGuardSnapshotsIfDue(QDateTime now);

private:
    bool isDue(const VMMachineSpec& machine, const QDateTime& now) const;
    QCoro::Task<> takeSnapshot(VMMachineSpec machine, QString name);

    QHash<QUuid, QDateTime> lastSmartGuardCheckByVM; // the last attempt, whatever came of it
    bool m_isEvaluating = false;
};

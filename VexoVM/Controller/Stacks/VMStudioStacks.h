#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"

// Groups of machines, and the blueprints that describe them. An operation on a stack goes on past a member that fails,
// and then fails with what went wrong for each.
class VMStudioStacks : public VMStudioCapability {
public:
    explicit VMStudioStacks(VMStudioViewModel& studio) : VMStudioCapability(studio) {}

    QList<VMMachineSpec> machines(const VMStackSpec& stack) const; // those that still exist, in boot order
    std::optional<VMStackSpec> findStack(const QString& nameOrID) const;

    Operation createStack(QString name, QString notes, QList<QUuid> machineIDs, qint64 staggerSeconds);
    Operation deleteStack(QUuid id); // its machines stay
    Operation startStack(QUuid id, VMStudioViewModel::StartOptions options);
    Operation hibernateStack(QUuid id);
    Operation snapshotStack(QUuid id, QString label);
    Operation stopStack(QUuid id);
    void giveUpBoots();                        // of all stacks: members that still wait for their turn stay down
    bool shutsDown(const QUuid& member) const; // with its stack: one that somebody has paused stays so

    Operation importBlueprintYAML(); // from a file that the person picks
    Operation importBlueprintYAML(QString path, bool byLink = false);
    Operation exportBlueprintYAML(QString stackName, qint64 staggerSeconds, QList<VMMachineSpec> targets);

private:
    VMStackSpec requireStack(const QUuid& id) const;
    // The number of members that it went through. `step` passes over those that need nothing.
    QCoro::Task<QString> forEachMember(VMStackSpec stack, std::function<Operation(QUuid)> step,
                                       VMStudioWork::Turns turns);
    void giveUpBoot(const QUuid& id);

    QHash<QUuid, std::stop_source> m_boots; // by stack
};

#include "Platform/Foundation/Folded.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Machines/VMHostFit.h"

std::optional<VMMachineSpec> VMStudioViewModel::machine(const QUuid& id) const {
    for (const auto& machine : *machines)
        if (machine.id == id) return machine;
    return {};
}

VMMachineSpec VMStudioViewModel::requireMachine(const QUuid& id) const {
    if (auto found = machine(id)) return *found;
    throw Declined(vexoText("That machine no longer exists.", "Bu makine artık yok."));
}

std::optional<VMMachineSpec> VMStudioViewModel::selectedMachine() const {
    if (const auto id = *selectedMachineID)
        if (auto selected = machine(*id)) return selected;
    return machines->isEmpty() ? std::nullopt : std::optional(machines->first());
}

bool VMStudioViewModel::isStarting(const QUuid& id) const { return status(id).state == VMRunState::starting; }

QList<VMMachineSpec> VMStudioViewModel::activeRunningMachines() const {
    QList<VMMachineSpec> running;
    for (const auto& machine : *machines)
        if (facts(status(machine.id).state).staysUp) running.append(machine);
    return running;
}

int VMStudioViewModel::runningCount() const { return runStates.runningCount(); }

qint64 VMStudioViewModel::allocatedRunningRAMGB() const {
    qint64 sum = 0;
    for (const auto& machine : activeRunningMachines()) sum += VMHostFit::memoryGB(machine, *hostCapabilities);
    return sum;
}

qint64 VMStudioViewModel::allocatedDiskBytes(const QUuid& id) const { return cachedAllocatedDiskBytes.value(id); }

QList<VMMachineSpec> VMStudioViewModel::filteredMachines() const {
    const QString query = Platform::folded(searchQuery->trimmed());
    if (query.isEmpty()) return *machines;
    const auto holds = [&](const QString& text) { return Platform::folded(text).contains(query); };
    QList<VMMachineSpec> found;
    for (const auto& machine : *machines)
        if (holds(machine.name) || holds(machine.distroLabel) || holds(facts(machine.guestOS).displayName) ||
            std::ranges::any_of(machine.tags, holds) || holds(machine.notes))
            found.append(machine);
    return found;
}

int VMStudioViewModel::totalSnapshotsCount() const {
    int sum = 0;
    for (const auto& machine : *machines) sum += int(machine.snapshots.size());
    return sum;
}

qint64 VMStudioViewModel::totalActualAPFSDiskBytes() const {
    qint64 sum = 0;
    for (const auto& machine : *machines) sum += cachedAllocatedDiskBytes.value(machine.id);
    return sum;
}

qint64 VMStudioViewModel::totalLogicalSparseDiskGB() const {
    qint64 sum = 0;
    for (const auto& machine : *machines) {
        sum += machine.diskSizeGB;
        for (const VMExtraDisk& disk : machine.extraDisks) sum += disk.sizeGB; // what they take is counted too
    }
    return sum;
}

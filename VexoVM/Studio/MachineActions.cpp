#include "VexoVM/Studio/MachineActions.h"

bool MachineActions::isLive(VMRunState state) { return state == VMRunState::running || state == VMRunState::paused; }

bool MachineActions::canHibernate(const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    return isLive(status.state) && !status.isBurnerSession && machine.architecture != VMArchitecture::x86_64QEMU;
}

bool MachineActions::hasConsole(const VMMachineSpec& machine) {
    return machine.architecture != VMArchitecture::x86_64QEMU;
}

void MachineActions::openConsole(VMStudioViewModel& viewModel, const QUuid& id) {
    if (viewModel.onOpenConsoleWindow && viewModel.runtimeController.virtualMachine(id))
        viewModel.onOpenConsoleWindow(id);
}

void MachineActions::takeSnapshot(VMStudioViewModel& viewModel, const QUuid& id) {
    const auto machine = viewModel.machine(id);
    if (!machine) return;
    const QString name = QStringLiteral("Quick Snapshot %1").arg(machine->snapshots.size() + 1);
    Platform::spawn(viewModel.createSnapshot(id, name, {}));
}

void MachineActions::inGuest(VMStudioViewModel& viewModel, const QUuid& id, VMURLCommand::Action action) {
    viewModel.handleURLCommand({.action = action, .nameOrID = id.toString(QUuid::WithoutBraces)});
}

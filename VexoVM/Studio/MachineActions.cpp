/*
 * Carries out what a user asks of one machine, given its id: checks that the request makes sense,
 * asks where something would be lost for good, then hands the work to the view model. Deleting and
 * discarding are coroutines that share one question and go on only if its first button was chosen.
 * Nothing is kept here between calls, so state is looked up again on each of them.
 */
#include "VexoVM/Studio/MachineActions.h"
#include "VexoKit/Texts/VexoText.h"

bool MachineActions::isLive(VMRunState state) { return state == VMRunState::running || state == VMRunState::paused; }

// All three must hold: a burner session is refused even while it runs, and an x86_64QEMU machine
// in every state.
bool MachineActions::canHibernate(const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    return isLive(status.state) && !status.isBurnerSession && machine.architecture != VMArchitecture::x86_64QEMU;
}

bool MachineActions::hasConsole(const VMMachineSpec& machine) {
    return machine.architecture != VMArchitecture::x86_64QEMU;
}

void MachineActions::openConsole(VMStudioViewModel& viewModel, const QUuid& id) {
    // Needs both a window handler and a virtual machine that the controller knows by this id;
    // otherwise the call does nothing.
    if (viewModel.onOpenConsoleWindow && viewModel.runtimeController.virtualMachine(id))
        viewModel.onOpenConsoleWindow(id);
}

void MachineActions::takeSnapshot(VMStudioViewModel& viewModel, const QUuid& id) {
    const auto machine = viewModel.machine(id);
    if (!machine) return;
    // The number is the count plus one: a machine with two snapshots gets "Quick Snapshot 3".
    const QString name = QStringLiteral("Quick Snapshot %1").arg(machine->snapshots.size() + 1);
    Platform::spawn(viewModel.createSnapshot(id, name, {}));
}

// What can't be brought back takes more than one click, and Return keeps it.
static QCoro::Task<bool> isSure(VMStudioViewModel& viewModel, QString question, QString consequence, QString action) {
    Platform::Alert alert;
    alert.style = Platform::Alert::Style::warning;
    alert.message = question;
    alert.information = consequence;
    // The order matters: the answer is a button's index, and the comparison with 0 below means the
    // destructive one.
    alert.buttons = {{.title = action, .destructive = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true, .isDefault = true}};
    viewModel.desktop.activate();
    const Platform::AlertAnswer answer = co_await viewModel.desktop.ask(alert);
    co_return answer.button == 0;
}

// The id is taken by value because the coroutine needs it again after the question is answered,
// when the caller's own may be gone.
QCoro::Task<> MachineActions::deleteMachine(VMStudioViewModel& viewModel, QUuid id) {
    const auto machine = viewModel.machine(id);
    if (!machine) co_return;
    // One that runs isn't deleted: the studio says so itself.
    if (!facts(viewModel.status(id).state).isActive) {
        const QString question = vexoText("Delete '" + machine->name + "'?", "'" + machine->name + "' silinsin mi?");
        const QString consequence = vexoText("Its disks, snapshots and saved memory are erased. This can't be undone.",
                                             "Diskleri, anlık görüntüleri ve kayıtlı belleği silinir. Bu işlem geri "
                                             "alınamaz.");
        const bool sure = co_await isSure(viewModel, question, consequence, vexoText("Delete VM", "VM'i Sil"));
        if (!sure) co_return;
    }
    co_await viewModel.deleteMachine(id);
}

QCoro::Task<> MachineActions::discardMemory(VMStudioViewModel& viewModel, QUuid id) {
    const auto machine = viewModel.machine(id);
    if (!machine) co_return;
    const QString question = vexoText("Discard the saved RAM state of '" + machine->name + "'?",
                                      "'" + machine->name + "' kayıtlı RAM durumu silinsin mi?");
    const QString consequence = vexoText("What wasn't saved inside the guest is lost, as if its power had been cut.",
                                         "Misafir sistemde kaydedilmemiş her şey, elektriği kesilmiş gibi kaybolur.");
    const bool sure = co_await isSure(viewModel, question, consequence, vexoText("Discard", "Sil"));
    if (sure) co_await viewModel.discardHibernatedState(id);
}

void MachineActions::inGuest(VMStudioViewModel& viewModel, const QUuid& id, VMURLCommand::Action action) {
    // The same field takes a name or an id, so the id goes in as plain text, without braces.
    viewModel.handleURLCommand({.action = action, .nameOrID = id.toString(QUuid::WithoutBraces)});
}

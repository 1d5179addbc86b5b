#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// What can be done with a machine now, for every place that offers it.
namespace MachineActions {
bool isLive(VMRunState state); // runs or is paused
bool canHibernate(const VMMachineSpec& machine, const VMRuntimeStatus& status);
bool hasConsole(const VMMachineSpec& machine); // the emulator of x86-64 machines brings a window of its own

void openConsole(VMStudioViewModel& viewModel, const QUuid& id);
void takeSnapshot(VMStudioViewModel& viewModel, const QUuid& id);
// These two ask first.
QCoro::Task<> deleteMachine(VMStudioViewModel& viewModel, QUuid id);
QCoro::Task<> discardMemory(VMStudioViewModel& viewModel, QUuid id);
// The operations on guests that links name too.
void inGuest(VMStudioViewModel& viewModel, const QUuid& id, VMURLCommand::Action action);
} // namespace MachineActions

#pragma once
#include "Platform/UI/Binding.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// One field of a machine: shown as it is in `machine`, written into the record as it is by then, so that nothing else
// that has changed since is undone.
//
//   VexoSwitchRow("Sound", machineField(studio, machine, &VMMachineSpec::enableAudio))
template<class T>
UI::Binding<T> machineField(VMStudioViewModel& studio, const VMMachineSpec& machine, T VMMachineSpec::*field) {
    return {machine.*field, [&studio, id = machine.id, field](T value) {
                studio.updateMachine(id, [&](VMMachineSpec& record) { record.*field = std::move(value); });
            }};
}

// What a machine runs with can't be changed meanwhile. While it is hibernated, that is just what its memory depends on.
template<class T> bool isLocked(const VMRuntimeStatus& status, T VMMachineSpec::*field) {
    return facts(status.state).locksHardwareMutations &&
           (status.state != VMRunState::hibernated || VMMachineSpec::isHardware(field));
}

// One of the settings: shown as it is now, and written alone into the settings as they are by then.
template<class T> UI::Binding<T> settingsField(VMStudioViewModel& studio, T VexoVMSettings::*field) {
    return {studio.settings.get().*field, [&studio, field](T value) {
                studio.updateSettings([&](VexoVMSettings& settings) { settings.*field = std::move(value); });
            }};
}

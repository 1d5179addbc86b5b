#pragma once
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/Bindings.h"
#include "VexoVM/Look/VMVisualStyle.h"

// The machine that the inspector shows, as it was when it was drawn. Its controls change the record as it is by then.
struct InspectedMachine {
    VMStudioViewModel& studio;
    VMMachineSpec machine;
    VMRuntimeStatus status;

    bool isHardwareLocked() const { return facts(status.state).locksHardwareMutations; }
    template<class T> bool isLocked(T VMMachineSpec::*field) const { return ::isLocked(status, field); }
    VMAbilities abilities() const { return studio.abilities(machine); }
    bool isPC() const { return machine.architecture == VMArchitecture::x86_64QEMU; }

    template<class T> UI::Binding<T> field(T VMMachineSpec::*member) const {
        return machineField(studio, machine, member);
    }
    // For a control that doesn't stand for just one field.
    template<class T> UI::Binding<T> derived(T shown, void (*write)(VMMachineSpec&, std::type_identity_t<T>)) const {
        return {shown, [&studio = studio, id = machine.id, write](T value) {
                    studio.updateMachine(id, [&](VMMachineSpec& record) { write(record, value); });
                }};
    }

    VMMachineAction action(VMMachineAction::Kind kind) const { return studio.action(kind, machine.id); }
    // Asks a capability, or the studio itself, for an operation whose first argument is the machine.
    template<class Asked, class... Args>
    UI::Action request(Asked& asked, Operation (Asked::*operation)(QUuid, Args...),
                       std::type_identity_t<Args>... arguments) const {
        return [=, &studio = studio, &asked, id = machine.id] { studio.request((asked.*operation)(id, arguments...)); };
    }
    template<class... Args>
    UI::Action request(Operation (VMStudioViewModel::*operation)(QUuid, Args...),
                       std::type_identity_t<Args>... arguments) const {
        return request(studio, operation, arguments...);
    }
};

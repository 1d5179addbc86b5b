#pragma once
#include "Platform/Foundation/Notifications.h"
#include "VexoVM/Controller/Shared/Asker.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include "VexoVMCore/Machines/VexoVMSettings.h"

struct VMMachineSpec;

// What happens in the studio, for the capabilities that follow it. Posted on the main thread, after the published state
// has changed. A handler doesn't wait: it spawns what takes time.
struct VMStudioEvents {
    template<class... Args> using Event = Platform::Notification<Args...>;

    Event<> launched; // the inventory is loaded and every capability exists; the first window is still to come
    Event<> polled;   // every few seconds, whether or not a machine runs
    Event<> hostWillSleep;
    Event<> quitting; // the machines have ended: stop what listens or runs

    Event<VexoVMSettings /*before*/> settingsChanged;
    Event<VMMachineSpec> machineAdded, machineRemoved;
    Event<VMMachineSpec /*before*/, VMMachineSpec /*now*/> machineChanged;

    Event<VMMachineSpec, Asker> machineWillStart; // past every question, right before its engine gets it
    Event<QUuid, VMRuntimeStatus /*before*/> statusChanged;
    Event<QUuid, QString /*address*/> guestHasAddress;
    Event<QUuid> guestHasResumed; // from a saved memory
    Event<QUuid> guestWasReset; // it boots again while its machine runs on
    Event<QUuid, VMRuntimeStatus /*before*/> machineCameToRest;
};

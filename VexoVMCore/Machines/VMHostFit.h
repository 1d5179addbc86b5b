#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMHardware.h"

struct VMMachineSpec;

// How machines of each kind suit a host.
namespace VMHostFit {

VMArchitecture ownArchitecture(const HostVirtualizationCapabilities& host); // the other one is emulated
qint64 maxCPUCount(const VMMachineSpec& machine, const HostVirtualizationCapabilities& host); // that it really gets
qint64 mostMemoryGB(const HostVirtualizationCapabilities& host);                           // that a person can choose
qint64 memoryGB(const VMMachineSpec& machine, const HostVirtualizationCapabilities& host); // that it really gets
qint64 memoryHere(const VMMachineSpec& machine); // in bytes, as it starts on this computer; looks at that
bool canNest(VMArchitecture architecture, const HostVirtualizationCapabilities& host); // machines within machines
// On which a new guest finds its disk without being given a driver.
VMStorageBusType usualStorageBus(VMGuestOS guestOS, VMArchitecture architecture);

} // namespace VMHostFit

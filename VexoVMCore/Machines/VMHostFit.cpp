#include "VexoVMCore/Machines/VMHostFit.h"
#include "Platform/Foundation/HostMemory.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

VMArchitecture VMHostFit::ownArchitecture(const HostVirtualizationCapabilities& host) {
    return host.isAppleSilicon ? VMArchitecture::arm64Native : VMArchitecture::x86_64QEMU;
}

qint64 VMHostFit::maxCPUCount(const VMMachineSpec& machine, const HostVirtualizationCapabilities& host) {
    return machine.hasLegacyBIOS() ? qMin(host.maxAllowedCPUCount, mostLegacyProcessors) : host.maxAllowedCPUCount;
}

qint64 VMHostFit::memoryHere(const VMMachineSpec& machine) {
    // The guest's cache would fill more than that with time, and the kernel would end the guest for it.
    const HostVirtualizationCapabilities host{.hostPhysicalMemoryBytes = Platform::HostMemory::installed()};
    return qMin(machine.memoryGB, host.recommendedMaxMemoryGB()) << 30;
}

bool VMHostFit::canNest(VMArchitecture architecture, const HostVirtualizationCapabilities& host) {
    return !host.runsNatively(architecture) || host.supportsNestedVirtualization; // an emulated processor always can
}

VMStorageBusType VMHostFit::usualStorageBus(VMGuestOS guestOS, VMArchitecture architecture) {
    if (guestOS != VMGuestOS::windows) return VMStorageBusType::virtioBlock;
    // A PC has the one that can be hibernated.
    return architecture == VMArchitecture::x86_64QEMU ? VMStorageBusType::sata : VMStorageBusType::nvme;
}

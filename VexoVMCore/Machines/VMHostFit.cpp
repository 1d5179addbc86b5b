#include "VexoVMCore/Machines/VMHostFit.h"
#include "Platform/Foundation/HostMemory.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

VMArchitecture VMHostFit::ownArchitecture(const HostVirtualizationCapabilities& host) {
    return host.isAppleSilicon ? VMArchitecture::arm64Native : VMArchitecture::x86_64QEMU;
}

qint64 VMHostFit::maxCPUCount(const VMMachineSpec& machine, const HostVirtualizationCapabilities& host) {
    return machine.hasLegacyBIOS() ? qMin(host.maxAllowedCPUCount, mostLegacyProcessors) : host.maxAllowedCPUCount;
}

// The host can't do without the rest. A guest whose cache fills more than is left is paused for it.
qint64 VMHostFit::mostMemoryGB(const HostVirtualizationCapabilities& host) { return qMax(host.hostMemoryGB() - 2, 2); }

qint64 VMHostFit::memoryGB(const VMMachineSpec& machine, const HostVirtualizationCapabilities& host) {
    if (host.hostPhysicalMemoryBytes == 0) return machine.memoryGB; // not known yet
    return qMin(machine.memoryGB, qMax(mostMemoryGB(host), host.recommendedMaxMemoryGB()));
}

qint64 VMHostFit::memoryHere(const VMMachineSpec& machine) {
    return memoryGB(machine, {.hostPhysicalMemoryBytes = Platform::HostMemory::installed()}) << 30;
}

bool VMHostFit::canNest(VMArchitecture architecture, const HostVirtualizationCapabilities& host) {
    return !host.runsNatively(architecture) || host.supportsNestedVirtualization; // an emulated processor always can
}

VMStorageBusType VMHostFit::usualStorageBus(VMGuestOS guestOS, VMArchitecture architecture) {
    if (guestOS != VMGuestOS::windows) return VMStorageBusType::virtioBlock;
    // A PC has the one that can be hibernated.
    return architecture == VMArchitecture::x86_64QEMU ? VMStorageBusType::sata : VMStorageBusType::nvme;
}

#pragma once
#include <QString>

// The choices that make up a machine's hardware.
enum class VMBootMode {
    efi,
    macOS,
    directLinuxKernel,
    legacyBIOS, // in a window of QEMU's own
    studioBIOS, // in the studio's; files have no word of its own for it
};
enum class VMNetworkMode { nat, bridged, isolated };
enum class VMStorageBusType { virtioBlock, nvme, sata }; // NVMe is for ARM64 machines, SATA for x86-64 ones
enum class VMDiskIOProfile { safe, balanced, turbo };

struct VMHardwareFacts {
    QString labelEN, labelTR;
};
const VMHardwareFacts& facts(VMBootMode);
const VMHardwareFacts& facts(VMNetworkMode);
const VMHardwareFacts& facts(VMStorageBusType);
const VMHardwareFacts& facts(VMDiskIOProfile);

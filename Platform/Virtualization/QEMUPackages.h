#pragma once
#include "Platform/Foundation/DebianPackages.h"
#include "Platform/Virtualization/MachineConfiguration.h"

// The parts of QEMU that a host may lack.
namespace Platform::QEMUPackages {

// What a person types to get them.
inline QString installDiskTool() { return DebianPackages::install(QStringLiteral("qemu-utils")); }
inline QString install(bool isPC) {
    return DebianPackages::install(isPC ? QStringLiteral("qemu-system-x86 qemu-system-gui ovmf")
                                        : QStringLiteral("qemu-system-arm qemu-system-gui qemu-efi-aarch64"));
}

const char* bridgeHelper(); // QEMU's program that joins a machine to a bridge
QString allowBridges();     // the command that gives it the right to, which Debian doesn't; empty where it has it

QString program(GuestArchitecture architecture); // runs such machines; empty when there is none

} // namespace Platform::QEMUPackages

#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"

// The parts of QEMU that a host may lack.
namespace Platform::QEMUPackages {

// What a person types to get them.
inline const QString installARM64 = QStringLiteral("sudo apt install qemu-system-arm qemu-system-gui qemu-efi-aarch64");
inline const QString installX86 = QStringLiteral("sudo apt install qemu-system-x86 qemu-system-gui ovmf");
inline const QString installDiskTool = QStringLiteral("sudo apt install qemu-utils");

QString program(GuestArchitecture architecture); // runs such machines; empty when there is none

} // namespace Platform::QEMUPackages

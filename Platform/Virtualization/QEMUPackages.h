#pragma once
#include <QString>

// What a person types to get the part of QEMU that the host lacks.
namespace Platform::QEMUPackages {

inline const QString installARM64 = QStringLiteral("sudo apt install qemu-system-arm qemu-system-gui qemu-efi-aarch64");
inline const QString installX86 = QStringLiteral("sudo apt install qemu-system-x86 qemu-system-gui ovmf");
inline const QString installDiskTool = QStringLiteral("sudo apt install qemu-utils");

} // namespace Platform::QEMUPackages

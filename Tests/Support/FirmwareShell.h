#pragma once
#include "Tests/Support/Unpacked.h"

// ARM64 firmware runs startup.nsh of this disk, a file system alone. Since 2025 it starts no shell by itself: there
// Debian has one to be started from a disk. Debian 12 has none, and needs none.
inline void addFirmwareShell(const QString& disk) {
    const CommandResult package = unpacked(QStringLiteral("efi-shell-aa64"));
    if (!package.ok) return;
    const QString shell = package.output + QStringLiteral("/usr/share/efi-shell-aa64/shellaa64.efi");
    runCommand(QStringLiteral("mmd"), {QStringLiteral("-i"), disk, QStringLiteral("::EFI"), QStringLiteral("::EFI/BOOT")});
    runCommand(QStringLiteral("mcopy"), {QStringLiteral("-i"), disk, shell, QStringLiteral("::EFI/BOOT/BOOTAA64.EFI")});
}

#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"

// The UEFI firmware of guests, and the files in which it keeps a machine's own variables. These wait for the disk.
namespace Platform::Firmware {

bool isInstalled(GuestArchitecture architecture);
QString code(GuestArchitecture architecture, bool secureBoot);

// Makes a store of factory settings where none exists.
void makeVariables(const QString& file, GuestArchitecture architecture);

} // namespace Platform::Firmware

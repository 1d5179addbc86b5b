#pragma once
#include "Platform/Virtualization/MachineConfiguration.h"

// Whether a machine's firmware starts only what the usual signatures vouch for. That is written in the machine's
// UEFI variable store, which no running machine may have open meanwhile. These wait for the disk.
namespace Platform::SecureBoot {

void enroll(const QString& variables,
            GuestArchitecture architecture); // makes the store when it doesn't exist, else keeps what else it says
void disable(const QString& variables);
bool isEnabled(const QString& variables);

// Has the firmware start this loader first, as in "\EFI\DEBIAN\SHIMX64.EFI", from whichever disk has it.
void addBootEntry(const QString& variables, const QString& loader, GuestArchitecture architecture,
                  bool enrollsNewStore = false);

} // namespace Platform::SecureBoot

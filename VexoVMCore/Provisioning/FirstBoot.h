#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMHardware.h"

struct VMMachineSpec;

// What holds for a new guest, whichever disc sets it up.
namespace FirstBoot {

bool readsSeed(VMGuestOS guestOS, VMBootMode mode);
QString user(const VMMachineSpec& machine); // who logs in to it
void check(const VMMachineSpec& machine);   // throws for a user that its system refuses

} // namespace FirstBoot

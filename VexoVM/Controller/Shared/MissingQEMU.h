#pragma once
#include "Platform/Desktop/Desktop.h"
#include "VexoVM/Controller/Shared/Operation.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// Offers the command that installs what is missing. What needed it is declined.
QCoro::Task<Declined> presentMissingQEMUAlert(Platform::Desktop& desktop, bool forDiskConversion, QString vmName,
                                              VMArchitecture architecture = VMArchitecture::x86_64QEMU);

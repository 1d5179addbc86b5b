#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// Offers the command that installs what is missing. What needed it is declined.
QCoro::Task<Declined> presentMissingQEMUAlert(VMStudioViewModel& studio, bool forDiskConversion, QString vmName,
                                              VMArchitecture architecture = VMArchitecture::x86_64QEMU);

#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// Adds what installs a missing program to an alert that leads up to it. Says whether the first button copies that.
bool offerToInstall(Platform::Alert& alert, const QString& command);

// Offers the command that installs what is missing. What needed it is declined.
QCoro::Task<Declined> presentMissingQEMUAlert(VMStudioViewModel& studio, bool forDiskConversion, QString vmName,
                                              VMArchitecture architecture = VMArchitecture::x86_64QEMU,
                                              Asker by = Asker::person);

#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// What a guest has mounted of its shared folders leads nowhere after a hibernation. This mounts them again where there
// is a way in, and else tells the person to. It never fails.
QCoro::Task<> mountSharesAgain(VMStudioViewModel& studio, QUuid id);

// Says why a guest lacks a shared folder for as long as it does: its drive may come later.
void tellOfMissingFolders(VMStudioViewModel& studio, const QUuid& id, const QString& why);

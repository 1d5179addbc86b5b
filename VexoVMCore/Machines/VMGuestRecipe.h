#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include <QList>

// For a Linux guest's shell. What was mounted before the machine was hibernated leads nowhere now, and is in the way.
QString mountSharedFoldersCommand();

// A ready-made command for a guest.
struct VMGuestRecipe {
    QString id, titleEN, titleTR, symbolName, command;
    bool operator==(const VMGuestRecipe&) const = default;

    static const QList<VMGuestRecipe>& recipes(VMGuestOS guestOS);
};

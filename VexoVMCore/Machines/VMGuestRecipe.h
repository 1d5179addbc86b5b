#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include <QList>

// A ready-made command for a guest.
struct VMGuestRecipe {
    QString id, titleEN, titleTR, symbolName, command;
    bool operator==(const VMGuestRecipe&) const = default;

    static const QList<VMGuestRecipe>& recipes(VMGuestOS guestOS);
};

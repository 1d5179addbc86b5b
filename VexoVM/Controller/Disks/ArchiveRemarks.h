#pragma once
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// What follows the news of an archive, vaults included; may be empty.
inline QString loginRemark(const VMMachineSpec& imported) {
    if (imported.guestOS != VMGuestOS::linux) return {};
    return vexoText(" If it lets in only whoever made it, 'Build & Attach Cloud-Init ISO' gives you a login.",
                    " Yalnızca onu hazırlayanı kabul ediyorsa 'Cloud-Init ISO Üret & Bağla' size bir oturum açar.");
}

inline QString memoryRemark(const VMMachineSpec& exported) { // looks at the disk
    if (!exported.hasHibernatedState()) return {};
    return vexoText(" — its saved memory goes along, with whatever was open in it.",
                    " — kayıtlı belleği de, içinde açık olan her şeyle birlikte dosyadadır.");
}

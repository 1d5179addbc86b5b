#pragma once
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"

// What follows the news of a machine that came from elsewhere, or was cloned; may be empty.
inline QString loginRemark(const VMMachineSpec& made) {
    if (made.guestOS != VMGuestOS::linux) return {};
    return vexoText(" If it lets in only whoever made it, 'Build & Attach Cloud-Init ISO' gives you a login.",
                    " Yalnızca onu hazırlayanı kabul ediyorsa 'Cloud-Init ISO Üret & Bağla' size bir oturum açar.");
}

// Of an archive, vaults included.
inline QString importRemark(const VMBundleArchive::Imported& imported) {
    QString remark;
    for (const QString& text : imported.remarks) remark += u' ' + text;
    return remark + loginRemark(imported.machine);
}

inline QString memoryRemark(const VMMachineSpec& exported) { // looks at the disk
    using DiskAndAPFSSnapshotEngine::VMMemoryLoss;
    if (!exported.hasHibernatedState()) return {};
    if (exported.writesToNetworkDisks()) return ". " + VMMemoryLoss{VMMemoryLoss::Kind::networkDisk}.text();
    return vexoText(" — its saved memory goes along, with whatever was open in it.",
                    " — kayıtlı belleği de, içinde açık olan her şeyle birlikte dosyadadır.");
}

#pragma once
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// Makes, clones and deletes machine bundles: a folder each, named <slug>-<six characters of the identifier>.vexovm.
// A bundle appears whole or not at all. The caller keeps the records.
namespace VMManagerService {

QString defaultName(VMGuestOS guestOS); // of a machine that was given none
// A new machine is asked for by its record, which begins with VMMachineSpec::forGuest().
VMMachineSpec requestedMachine(VMMachineSpec wanted); // within what its guest allows
// Within what its guest and the host allow. Creating it begins with that.
VMMachineSpec fittedMachine(const VMMachineSpec& wanted, const HostVirtualizationCapabilities& host);
VMMachineSpec createMachine(const VMMachineSpec& wanted, const QString& storageRoot,
                            const HostVirtualizationCapabilities& host);
struct Clone {
    VMMachineSpec machine;
    bool sharesBlocks = false; // else its disk is a full copy
};
Clone cloneMachine(const VMMachineClaim& claim, const VMMachineSpec& source, const QString& newName,
                   const QString& storageRoot, const VMDiskWork& work = {});
// Throws when the machine's folder is away with its drive, or can't be written. A change that went ahead would lose the
// record of files that stay, or put new ones where the drive hides them on its return.
void requireChangeableBundle(const VMMachineSpec& machine);
// Before the machine's record is given up: from then on the next launch removes a bundle that nobody names any more.
// False when there is none. Throws when it couldn't be removed.
bool markUnrecorded(const VMMachineClaim& claim, const VMMachineSpec& machine);
void deleteMachineBundle(const VMMachineClaim& claim, const VMMachineSpec& machine);

// A name as it appears in folder, host and file names.
QString sanitizeBundleSlug(const QString& name);
QString bundleFolderName(const QString& machineName, const QUuid& id);

} // namespace VMManagerService

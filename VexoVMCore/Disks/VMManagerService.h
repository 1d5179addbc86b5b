#pragma once
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// Makes, clones and deletes machine bundles: a folder each, named <slug>-<six characters of the identifier>.vexovm.
// A bundle appears whole or not at all. The caller keeps the records.
namespace VMManagerService {

// What the user asks for; createMachine brings it within what the host and the guest allow.
struct CreationRequest {
    CreationRequest() : CreationRequest(VMGuestOS::linux) {}
    explicit CreationRequest(VMGuestOS guestOS); // with the sizes usual for such a guest

    QString name;
    VMGuestOS guestOS;
    VMArchitecture architecture = VMArchitecture::arm64Native;
    std::optional<VMBootMode> bootMode; // absent: what the guest usually needs
    QString distroLabel;
    qint64 cpuCount, memoryGB, diskSizeGB;
    qint64 displayWidth = 1920, displayHeight = 1200;
    bool retinaHiDPI = true;
    VMNetworkMode networkMode = VMNetworkMode::nat;
    std::optional<QString> bridgedInterfaceID;
    bool enableRosettaForLinux = true;
    bool enableRosettaCaching = true;
    bool enableNestedVirtualization = false;
    bool enableSecureBoot = false;
    VMStorageBusType storageBus = VMStorageBusType::virtioBlock;
    VMDiskIOProfile diskIOProfile = VMDiskIOProfile::balanced;
    bool autoExpandDisk = true;
    qint64 maxAutoExpandDiskGB = 256;
    bool enableAudio = true;
    bool enableClipboardSync = true;
    bool enableSerialConsole = true;
    bool headlessByDefault = false;
    std::optional<QString> isoInstallerPath;
    QString sshUsername;
    QList<VMPortForwardRule> defaultPortForwards;
    QList<VMSharedFolder> sharedFolders;
    QStringList tags;
    QString notes;
};

QString defaultName(VMGuestOS guestOS); // of a machine that was given none
// The record as it is asked for, before the host has its say. It has no folder.
VMMachineSpec requestedMachine(const CreationRequest& request);
VMMachineSpec fittedMachine(const CreationRequest& request, const HostVirtualizationCapabilities& host); // and after
VMMachineSpec createMachine(const CreationRequest& request, const QString& storageRoot,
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

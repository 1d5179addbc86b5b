// The form becomes a request, and the preview is that request's machine: what is scored is what is created.
#include "Platform/Foundation/Enum.h"
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"

// Gives each preset a host port that no other machine holds. If 8080 is taken and another preset
// uses 8081, the first moves on to 8082, because all the presets' own ports are reserved
// beforehand.
QList<VMPortForwardRule::Preset> VMCreationFormState::offeredPorts() const {
    QList<VMPortForwardRule::Preset> presets = VMPortForwardRule::quickPresets();
    QSet<quint16> taken = *takenPorts;
    for (const auto& preset : presets) taken.insert(preset.host); // a port that makes room takes no other preset's
    for (auto& preset : presets) {
        // Tests the other machines' ports, not the wider set: that one already holds the preset's
        // own port, so each preset would move.
        if (!takenPorts->contains(preset.host)) continue;
        while (taken.contains(preset.host)) ++preset.host;
        taken.insert(preset.host);
    }
    return presets;
}

// The rules follow the order of the presets, not of the selection, which is an unordered set. Each
// call makes new ids, so two calls never give equal rules.
QList<VMPortForwardRule> VMCreationFormState::activePortForwardRules() const {
    QList<VMPortForwardRule> rules;
    for (const auto& preset : offeredPorts())
        if (selectedPortPresets->contains(preset.label))
            rules.append(
                {.id = QUuid::createUuid(), .label = preset.label, .hostPort = preset.host, .guestPort = preset.guest});
    return rules;
}

static QStringList tagsOf(const VMMachineSpec& machine) {
    QStringList tags{Platform::rawValue(machine.guestOS).toLower(),
                     machine.architecture == VMArchitecture::arm64Native ? "arm64" : "x86_64"};
    if (machine.bootMode == VMBootMode::legacyBIOS) tags += "bios";
    if (machine.headlessByDefault) tags += "headless";
    return tags;
}

// Starts from the guest's defaults and lays the form over them, so whatever the form doesn't cover
// keeps its default. Impossible pairs are settled here too: a Mac guest gets its own processor,
// boot mode and bus whatever the fields say.
VMMachineSpec VMCreationFormState::requestedMachine() const {
    const bool isMac = *guestOS == VMGuestOS::macOS;
    VMMachineSpec machine = VMMachineSpec::forGuest(*guestOS);
    machine.name = effectiveName();
    machine.architecture = isMac ? VMArchitecture::arm64Native : *architecture;
    machine.bootMode = isMac ? VMBootMode::macOS : *bootMode;
    if (machine.architecture == VMArchitecture::arm64Native && machine.bootMode == VMBootMode::legacyBIOS)
        machine.bootMode = VMBootMode::efi;
    machine.distroLabel = *distroLabel;
    machine.notes = *notes;

    machine.cpuCount = *cpuCount;
    machine.memoryGB = *memoryGB;
    machine.diskSizeGB = *diskSizeGB;
    machine.autoExpandDisk = *autoExpandDisk;
    // The limit for growth can't lie below the disk itself: a 256 GB disk with a limit of 128 is
    // requested with 256.
    machine.maxAutoExpandDiskGB = qMax(*maxAutoExpandDiskGB, *diskSizeGB);
    machine.storageBus = isMac ? VMStorageBusType::virtioBlock : *storageBus;
    machine.diskIOProfile = *diskIOProfile;
    machine.displayWidth = selectedDisplayPreset().width;
    machine.displayHeight = selectedDisplayPreset().height;
    machine.retinaHiDPI = *retinaHiDPI;

    // Unset when the image is a disk to import, which is not an installer.
    machine.isoInstallerPath = effectiveInstallerISOPath();
    machine.networkMode = *networkMode;
    // Without a chosen interface the default from forGuest() stays.
    if (*networkMode == VMNetworkMode::bridged && !bridgedInterfaceID->isEmpty())
        machine.bridgedInterfaceID = *bridgedInterfaceID;
    machine.portForwards = activePortForwardRules();
    // A login of nothing but spaces counts as empty and gives way to the system's usual one.
    machine.sshUsername = sshUser->trimmed().isEmpty() ? facts(*guestOS).defaultSSHUsername : sshUser->trimmed();
    machine.sharedFolders = *sharedFolders;

    machine.enableAudio = *enableAudio;
    machine.enableClipboardSync = *enableClipboardSync;
    machine.enableSerialConsole = *enableSerialConsole;
    // Other guests don't show these switches, so nobody could have turned them off.
    const bool translates = *guestOS == VMGuestOS::linux && *architecture == VMArchitecture::arm64Native;
    machine.enableRosettaForLinux = translates && *enableRosetta;
    machine.enableRosettaCaching = translates && *enableRosettaCaching;
    machine.enableNestedVirtualization = isLinuxInStudio() && *enableNestedVirt;
    machine.headlessByDefault = isLinuxInStudio() && *headlessByDefault;
    // Must follow the lines above, since the tags are read from the final boot mode and headless
    // setting.
    machine.tags = tagsOf(machine);
    return VMManagerService::requestedMachine(machine);
}

void VMCreationFormState::applyAutoOptimize() {
    // Works on the finished request rather than the raw fields, so the advisor sees the corrected
    // processor and boot mode.
    const VMMachineSpec optimized = VMPerformanceAdvisor::optimizedSpec(requestedMachine(), *m_host);
    cpuCount = optimized.cpuCount;
    memoryGB = optimized.memoryGB;
    storageBus = optimized.storageBus;
    diskIOProfile = optimized.diskIOProfile;
    enableRosettaCaching = optimized.enableRosettaCaching;
    // The sizes no longer come from a tier. m_given is left alone, so sizes that differ from the
    // offer count as chosen and outlast a new image.
    selectedWorkloadTier = std::nullopt;
}

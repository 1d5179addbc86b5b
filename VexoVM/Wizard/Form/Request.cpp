// The form becomes a request, and the preview is that request's machine: what is scored is what is created.
#include "Platform/Foundation/Enum.h"
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"

QList<VMPortForwardRule::Preset> VMCreationFormState::offeredPorts() const {
    QList<VMPortForwardRule::Preset> presets = VMPortForwardRule::quickPresets();
    QSet<quint16> taken = *takenPorts;
    for (const auto& preset : presets) taken.insert(preset.host); // a port that makes room takes no other preset's
    for (auto& preset : presets) {
        if (!takenPorts->contains(preset.host)) continue;
        while (taken.contains(preset.host)) ++preset.host;
        taken.insert(preset.host);
    }
    return presets;
}

QList<VMPortForwardRule> VMCreationFormState::activePortForwardRules() const {
    QList<VMPortForwardRule> rules;
    for (const auto& preset : offeredPorts())
        if (selectedPortPresets->contains(preset.label))
            rules.append(
                {.id = QUuid::createUuid(), .label = preset.label, .hostPort = preset.host, .guestPort = preset.guest});
    return rules;
}

static QStringList tagsOf(const VMManagerService::CreationRequest& request) {
    QStringList tags{Platform::rawValue(request.guestOS).toLower(),
                     request.architecture == VMArchitecture::arm64Native ? "arm64" : "x86_64"};
    if (request.bootMode == VMBootMode::legacyBIOS) tags += "bios";
    if (request.headlessByDefault) tags += "headless";
    return tags;
}

VMManagerService::CreationRequest VMCreationFormState::buildCreationRequest() const {
    const bool isMac = *guestOS == VMGuestOS::macOS;
    VMManagerService::CreationRequest request(*guestOS);
    request.name = effectiveName();
    request.architecture = isMac ? VMArchitecture::arm64Native : *architecture;
    request.bootMode = isMac ? VMBootMode::macOS : *bootMode;
    if (request.architecture == VMArchitecture::arm64Native && request.bootMode == VMBootMode::legacyBIOS)
        request.bootMode = VMBootMode::efi;
    request.distroLabel = *distroLabel;
    request.notes = *notes;

    request.cpuCount = *cpuCount;
    request.memoryGB = *memoryGB;
    request.diskSizeGB = *diskSizeGB;
    request.autoExpandDisk = *autoExpandDisk;
    request.maxAutoExpandDiskGB = qMax(*maxAutoExpandDiskGB, *diskSizeGB);
    request.storageBus = isMac ? VMStorageBusType::virtioBlock : *storageBus;
    request.diskIOProfile = *diskIOProfile;
    request.displayWidth = selectedDisplayPreset().width;
    request.displayHeight = selectedDisplayPreset().height;
    request.retinaHiDPI = *retinaHiDPI;

    request.isoInstallerPath = effectiveInstallerISOPath();
    request.networkMode = *networkMode;
    if (*networkMode == VMNetworkMode::bridged && !bridgedInterfaceID->isEmpty())
        request.bridgedInterfaceID = *bridgedInterfaceID;
    request.defaultPortForwards = activePortForwardRules();
    request.sshUsername = sshUser->trimmed().isEmpty() ? facts(*guestOS).defaultSSHUsername : sshUser->trimmed();
    request.sharedFolders = *sharedFolders;

    request.enableAudio = *enableAudio;
    request.enableClipboardSync = *enableClipboardSync;
    request.enableSerialConsole = *enableSerialConsole;
    // Other guests don't show these switches, so nobody could have turned them off.
    const bool translates = *guestOS == VMGuestOS::linux && *architecture == VMArchitecture::arm64Native;
    request.enableRosettaForLinux = translates && *enableRosetta;
    request.enableRosettaCaching = translates && *enableRosettaCaching;
    request.enableNestedVirtualization = isLinuxInStudio() && *enableNestedVirt;
    request.headlessByDefault = isLinuxInStudio() && *headlessByDefault;
    request.tags = tagsOf(request);
    return request;
}

VMMachineSpec VMCreationFormState::previewSpec() const {
    return VMManagerService::requestedMachine(buildCreationRequest());
}

void VMCreationFormState::applyAutoOptimize(const Host& host) {
    const VMMachineSpec optimized = VMPerformanceAdvisor::optimizedSpec(previewSpec(), host);
    cpuCount = optimized.cpuCount;
    memoryGB = optimized.memoryGB;
    storageBus = optimized.storageBus;
    diskIOProfile = optimized.diskIOProfile;
    enableRosettaCaching = optimized.enableRosettaCaching;
    selectedWorkloadTier = std::nullopt;
}

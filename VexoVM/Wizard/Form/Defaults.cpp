// A system, an architecture, a template and an installer each bring their defaults into the form.
#include "VexoVM/Wizard/Form/ImageNameHints.h"
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"

// Windows on ARM64 has no driver of its own for a VirtIO disk.
static VMStorageBusType usualBus(VMGuestOS os, VMArchitecture architecture) {
    const bool needsNVMe = os == VMGuestOS::windows && architecture == VMArchitecture::arm64Native;
    return needsNVMe ? VMStorageBusType::nvme : VMStorageBusType::virtioBlock;
}

void VMCreationFormState::setRosetta(bool on) {
    enableRosetta = on;
    enableRosettaCaching = on;
}

bool VMCreationFormState::hasOwnName() const {
    const auto& templates = VMTemplateCatalog::allTemplates();
    return !name->isEmpty() && std::ranges::find(templates, *name, &VMTemplateItem::name) == templates.end();
}

void VMCreationFormState::applyTemplate(const VMTemplateItem& item, const Host& host, bool overwriteName) {
    selectedTemplateID = item.id;
    guestOS = item.guestOS;
    architecture = item.architecture;
    bootMode = item.defaultBootMode.value_or(VMMachineSpec::forGuest(item.guestOS).bootMode);
    distroLabel = item.name;
    if (overwriteName) name = item.name;
    setSizes({qMin(item.recommendedCPU, host.recommendedMaxCPUCount()),
              qMin(item.recommendedRAMGB, host.recommendedMaxMemoryGB()), item.recommendedDiskGB});
    storageBus = item.preferredStorageBus.value_or(usualBus(item.guestOS, item.architecture));
    diskIOProfile = VMDiskIOProfile::balanced;
    setRosetta(item.supportsRosetta && item.architecture == VMArchitecture::arm64Native && host.rosettaLinuxAvailable);
    sshUser = item.defaultSSHUser;
    const QStringList ports = item.defaultPortPresetLabels.value_or(facts(item.guestOS).defaultPortPresetLabels);
    selectedPortPresets = QSet<QString>(ports.begin(), ports.end());
    selectedWorkloadTier = std::nullopt;
}

void VMCreationFormState::selectGuestOS(VMGuestOS os, const Host& host) {
    templateSearchQuery = QString();
    if (os != VMGuestOS::linux) enableNestedVirt = false;
    if (os == VMGuestOS::macOS) headlessByDefault = false;
    // The catalogue has every system in its preferred architecture.
    applyTemplate(VMTemplateCatalog::first(os, facts(os).preferredArchitecture).value(), host, !hasOwnName());
}

void VMCreationFormState::selectArchitecture(VMArchitecture wanted, const Host& host) {
    if (*guestOS == VMGuestOS::macOS) {
        architecture = VMArchitecture::arm64Native;
        bootMode = VMBootMode::macOS;
        return;
    }
    architecture = wanted;
    if (wanted == VMArchitecture::x86_64QEMU) enableNestedVirt = false;
    if (wanted == VMArchitecture::arm64Native && *bootMode == VMBootMode::legacyBIOS) bootMode = VMBootMode::efi;
    if (const auto item = VMTemplateCatalog::first(*guestOS, wanted)) applyTemplate(*item, host, !hasOwnName());
}

// One distribution's image doesn't go by the name of another's template. What a person typed stays.
void VMCreationFormState::nameAfter(const LinuxDistribution& distribution) {
    const auto& templates = VMTemplateCatalog::allTemplates();
    const auto& distributions = LinuxDistribution::all();
    const auto holds = [](const auto& rows, auto field, const QString& value) {
        return std::ranges::find(rows, value, field) != rows.end();
    };
    const bool isTyped = !holds(templates, &VMTemplateItem::name, *distroLabel) &&
                         !holds(distributions, &LinuxDistribution::name, *distroLabel);
    if (isTyped || distroLabel->startsWith(distribution.name)) return;
    selectedTemplateID = std::nullopt;
    distroLabel = distribution.name;
    if (!hasOwnName()) name = QString();
    if (holds(distributions, &LinuxDistribution::usualLogin, *sshUser)) sshUser = distribution.usualLogin;
}

void VMCreationFormState::attachInstallerPath(const QString& path, const Host& host) {
    const auto hints = ImageNameHints::of(path);
    if (hints.isCloudImage != ImageNameHints::of(*isoPath).isCloudImage) autoProvisionSeedISO = hints.isCloudImage;
    isoPath = path;
    importAsBootDisk = hints.isBootDisk;
    if (hints.guestOS && hints.guestOS != *guestOS) selectGuestOS(*hints.guestOS, host);
    if (*guestOS == VMGuestOS::macOS) return;
    if (hints.architecture && hints.architecture != *architecture) selectArchitecture(*hints.architecture, host);
    if (hints.distribution && *guestOS == VMGuestOS::linux) nameAfter(*hints.distribution);
    if (hints.needsLegacyBIOS) {
        architecture = VMArchitecture::x86_64QEMU;
        bootMode = VMBootMode::legacyBIOS;
    }
}

void VMCreationFormState::detachInstaller() {
    if (ImageNameHints::of(*isoPath).isCloudImage) autoProvisionSeedISO = false;
    isoPath = QString();
    importAsBootDisk = false;
}

/*
 * Holds the form's plain answers and edits. The first methods work out what the fields amount to:
 * the name to use, the template, and whether the image is a disk or an installer. The others
 * change ports, folders, network and sizes. Sizes picked one by one clear the workload tier, while
 * a tier sets all of them and records them in m_given, against which later template changes
 * measure the person's choices.
 */
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Provisioning/FirstBoot.h"
#include <QDir>

// The typed name wins, then the label, then the service's default for the guest.
QString VMCreationFormState::effectiveName() const {
    const QString given = name->trimmed();
    if (!given.isEmpty()) return given;
    return distroLabel->isEmpty() ? VMManagerService::defaultName(*guestOS) : *distroLabel;
}

std::optional<VMTemplateItem> VMCreationFormState::selectedTemplate() const {
    return VMTemplateCatalog::find(selectedTemplateID->value_or(QString()));
}

VMDisplayPreset VMCreationFormState::selectedDisplayPreset() const {
    const auto& presets = VMDisplayPreset::allPresets();
    const auto found = std::ranges::find(presets, *displayPresetID, &VMDisplayPreset::id);
    // An unknown id falls back to "wuxga". That preset must stay in the list, because the result
    // of the search is used without a check.
    return found != presets.end() ? *found : *std::ranges::find(presets, QString("wuxga"), &VMDisplayPreset::id);
}

// The image is a disk if the switch says so or its format does. effectiveInstallerISOPath() takes
// the remaining case, so one path never counts as both.
std::optional<QString> VMCreationFormState::bootDiskImportPath() const {
    const bool isDisk = *importAsBootDisk || DiskAndAPFSSnapshotEngine::isExternalVirtualDiskFormat(*isoPath);
    if (isoPath->isEmpty() || !isDisk) return {};
    return *isoPath;
}

std::optional<QString> VMCreationFormState::effectiveInstallerISOPath() const {
    if (isoPath->isEmpty() || bootDiskImportPath()) return {};
    return *isoPath;
}

// Fills only the four fields that boot loaders are matched against. The rest keep their defaults,
// so two such specs differ only where the hardware does.
VMMachineSpec VMCreationFormState::hardware() const {
    VMMachineSpec machine;
    machine.guestOS = *guestOS;
    machine.architecture = *architecture;
    machine.bootMode = *bootMode;
    machine.storageBus = *storageBus;
    return machine;
}

bool VMCreationFormState::isLinuxInStudio() const {
    return *guestOS == VMGuestOS::linux && !hardware().hasLegacyBIOS();
}

bool VMCreationFormState::canProvision() const { return FirstBoot::readsSeed(*guestOS, *bootMode); }

void VMCreationFormState::togglePortPreset(const QString& label) {
    selectedPortPresets.change([&](QSet<QString>& labels) {
        // remove() tells whether the label was there; if it wasn't, the label goes in.
        if (!labels.remove(label)) labels.insert(label);
    });
}

void VMCreationFormState::addSharedFolder(const QString& path) {
    // The cleaned path is what gets compared, so "/data/vm/" and "/data//vm" are the same folder
    // and the second is dropped.
    const VMSharedFolder folder{.id = QUuid::createUuid(), .hostPath = QDir::cleanPath(path)};
    if (std::ranges::find(*sharedFolders, folder.hostPath, &VMSharedFolder::hostPath) != sharedFolders->end()) return;
    sharedFolders.change([&](QList<VMSharedFolder>& folders) { folders += folder; });
}

void VMCreationFormState::removeSharedFolder(const QUuid& id) {
    sharedFolders.change([&](QList<VMSharedFolder>& folders) {
        folders.removeIf([&](const VMSharedFolder& folder) { return folder.id == id; });
    });
}

void VMCreationFormState::toggleSharedFolderReadOnly(const QUuid& id) {
    sharedFolders.change([&](QList<VMSharedFolder>& folders) {
        for (VMSharedFolder& folder : folders)
            if (folder.id == id) folder.readOnly = !folder.readOnly;
    });
}

void VMCreationFormState::selectNetworkMode(VMNetworkMode mode) {
    networkMode = mode;
    if (mode == VMNetworkMode::bridged) preselectBridgedInterface();
}

void VMCreationFormState::preselectBridgedInterface() {
    // An interface that was already chosen stays. On a host without any, value(0) gives a default
    // entry instead of reading past the list.
    if (bridgedInterfaceID->isEmpty()) bridgedInterfaceID = m_host->bridgedInterfaces.value(0).id;
}

void VMCreationFormState::applyWorkloadTier(VMWorkloadTier tier) {
    selectedWorkloadTier = tier;
    setSizes(sizesFor(tier, *guestOS, *m_host));
    // The tier's sizes now count as offered. If only the memory is changed afterwards, only the
    // memory is carried over to another system.
    m_given.sizes = tuning().sizes;
}

void VMCreationFormState::chooseCPUCount(qint64 count) {
    cpuCount = count;
    selectedWorkloadTier = std::nullopt;
}

void VMCreationFormState::chooseMemoryGB(qint64 size) {
    memoryGB = size;
    selectedWorkloadTier = std::nullopt;
}

void VMCreationFormState::chooseDiskSizeGB(qint64 size) {
    diskSizeGB = size;
    // The limit rises with the disk but never falls: from 128, a disk of 200 lifts it to 200, and
    // going back to 100 leaves it there.
    maxAutoExpandDiskGB = qMax(*maxAutoExpandDiskGB, size);
    selectedWorkloadTier = std::nullopt;
}

// Leaves the tier and the growth limit alone; callers that need these changed do it themselves.
void VMCreationFormState::setSizes(const VMMachineSizes& sizes) {
    cpuCount = sizes.cpuCount;
    memoryGB = sizes.memoryGB;
    diskSizeGB = sizes.diskSizeGB;
}

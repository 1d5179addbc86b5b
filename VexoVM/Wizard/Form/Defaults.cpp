// A system, an architecture, a template and an installer each bring their defaults into the form.
#include "VexoVM/Wizard/Form/ImageNameHints.h"
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>

void VMCreationFormState::setRosetta(bool on) {
    enableRosetta = on;
    enableRosettaCaching = on;
}

// A name counts as the person's own unless it is empty or exactly a template's. Callers use this
// to decide whether a new template may replace it.
bool VMCreationFormState::hasOwnName() const {
    const auto& templates = VMTemplateCatalog::allTemplates();
    return !name->isEmpty() && std::ranges::find(templates, *name, &VMTemplateItem::name) == templates.end();
}

// Overwrites the form with the template's values and records them in m_given. A caller that wants
// to keep what the person tuned has to wrap the call in keepingTuning().
void VMCreationFormState::applyTemplate(const VMTemplateItem& item, bool overwriteName) {
    selectedTemplateID = item.id;
    const bool isWindows = item.guestOS == VMGuestOS::windows; // whose C: would stay as it is
    // The switch moves only when the form goes to or from Windows. Between two other systems, say
    // Linux and BSD, the person's setting stays.
    if (isWindows != (*guestOS == VMGuestOS::windows)) autoExpandDisk = !isWindows;
    guestOS = item.guestOS;
    architecture = item.architecture;
    bootMode = item.defaultBootMode.value_or(VMMachineSpec::forGuest(item.guestOS).bootMode);
    distroLabel = item.name;
    if (overwriteName) name = item.name;
    // Processors and memory are capped by the host, the disk is not: a template that asks for 8
    // processors on a host that recommends at most 6 gets 6.
    setSizes({qMin(item.recommendedCPU, m_host->recommendedMaxCPUCount()),
              qMin(item.recommendedRAMGB, m_host->recommendedMaxMemoryGB()), item.recommendedDiskGB});
    storageBus = item.preferredStorageBus.value_or(VMHostFit::usualStorageBus(item.guestOS, item.architecture));
    diskIOProfile = VMDiskIOProfile::balanced;
    setRosetta(item.supportsRosetta && item.architecture == VMArchitecture::arm64Native &&
               m_host->rosettaLinuxAvailable);
    // Must be set before offeredLogin(), which falls back to it.
    m_usualLogin = item.defaultSSHUser;
    sshUser = offeredLogin();
    // A template with its own list wins even if that list is empty; only a template without one
    // takes the system's ports.
    const QStringList ports = item.defaultPortPresetLabels.value_or(facts(item.guestOS).defaultPortPresetLabels);
    selectedPortPresets = QSet<QString>(ports.begin(), ports.end());
    selectedWorkloadTier = std::nullopt;
    suitFirmware();
    // Comes last, so that the snapshot holds exactly what was offered. A field set after it would
    // later pass for the person's choice.
    m_given = tuning();
}

// On the chosen processor, even where none of them runs on it.
void VMCreationFormState::suitFirmware() {
    VMMachineSpec machine = hardware();
    m_loaders.suit(machine);
    // The loaders may suggest another processor, but this method keeps the chosen one and then
    // changes nothing. It takes over the boot mode, with the bus that goes with it, only if the
    // processor stays the same.
    if (machine.architecture != *architecture || machine.bootMode == *bootMode) return;
    bootMode = machine.bootMode;
    storageBus = machine.storageBus;
}

VMCreationFormState::Tuning VMCreationFormState::tuning() const {
    return {{*cpuCount, *memoryGB, *diskSizeGB}, *selectedWorkloadTier, *diskIOProfile, *selectedPortPresets, *sshUser};
}

// Another system needs other sizes: there a tier means others, or is too small, and only single sizes stay.
void VMCreationFormState::keepSizes(const Tuning& chosen, const Tuning& given, bool isForSameSystem) {
    // A tier that was picked counts as a choice even when its sizes equal the offered ones,
    // because applyWorkloadTier() records those sizes as offered.
    const bool isTierChosen = chosen.tier != given.tier && chosen.tier;
    if (isForSameSystem) {
        if (!isTierChosen && chosen.sizes == given.sizes) return;
        setSizes(chosen.sizes);
        selectedWorkloadTier = chosen.tier;
        // Keeps the old offer as the yardstick, so the choice is still seen as one next time. With
        // 8 GB offered and 16 chosen, the form goes back to 16 while m_given stays at 8.
        m_given.sizes = given.sizes;
    } else if (isTierChosen) {
        const VMMachineSizes sizes = sizesFor(*chosen.tier, *guestOS, *m_host);
        // The tier is worked out anew for the new system, and dropped if it gives less memory or
        // disk than the template has just set. The processor count plays no part in this.
        if (sizes.memoryGB >= *memoryGB && sizes.diskSizeGB >= *diskSizeGB) applyWorkloadTier(*chosen.tier);
    } else {
        // Each size is judged by itself: if 4 processors and 8 GB were offered and 4 and 16 GB
        // chosen, only the 16 GB moves to the new system.
        if (chosen.sizes.cpuCount != given.sizes.cpuCount) cpuCount = chosen.sizes.cpuCount;
        if (chosen.sizes.memoryGB != given.sizes.memoryGB) memoryGB = chosen.sizes.memoryGB;
        if (chosen.sizes.diskSizeGB != given.sizes.diskSizeGB) diskSizeGB = chosen.sizes.diskSizeGB;
    }
}

// Runs a change that may apply templates, then puts back what the person had set differently from
// the last offer. Whatever still equals the offer follows the new template.
void VMCreationFormState::keepingTuning(const std::function<void()>& change) {
    // Both copies must be taken before the change, which may overwrite the form and m_given alike.
    const Tuning given = m_given, chosen = tuning();
    const VMGuestOS system = *guestOS;
    change();
    keepSizes(chosen, given, *guestOS == system);
    if (chosen.diskIOProfile != given.diskIOProfile) diskIOProfile = chosen.diskIOProfile;
    if (chosen.sshUser != given.sshUser) sshUser = chosen.sshUser;
    // Ports switched off stay off and ports switched on stay on. With A and B offered, B and C
    // chosen, and A and D in the new template, the result is C and D.
    selectedPortPresets = *selectedPortPresets - (given.ports - chosen.ports) + (chosen.ports - given.ports);
}

void VMCreationFormState::selectGuestOS(VMGuestOS os) {
    templateSearchQuery = QString();
    if (os != VMGuestOS::linux) enableNestedVirt = false;
    if (os == VMGuestOS::macOS) headlessByDefault = false;
    applyTemplate(VMTemplateCatalog::usual(os, *m_host), !hasOwnName());
    // The template has just set its own processor and boot mode, so what the image's loaders need
    // is applied again on top.
    imageStartsBy(m_loaders);
}

// Moves the form to another processor and, if the catalog has a template for that pair, applies it
// whole. Without one, the sizes and ports stay as they are.
void VMCreationFormState::selectArchitecture(VMArchitecture wanted) {
    if (*guestOS == VMGuestOS::macOS) {
        architecture = VMArchitecture::arm64Native;
        bootMode = VMBootMode::macOS;
        return;
    }
    architecture = wanted;
    if (wanted == VMArchitecture::arm64Native && *bootMode == VMBootMode::legacyBIOS) bootMode = VMBootMode::efi;
    if (const auto item = VMTemplateCatalog::first(*guestOS, wanted)) applyTemplate(*item, !hasOwnName());
    // Needed when no template was found; applyTemplate() has already done it otherwise.
    suitFirmware();
}

// Whether a template's name is that of the system, and of the version and edition that the image's name tells.
static bool suits(const QString& label, const KnownSystem& system, const QString& image) {
    if (!label.startsWith(system.name)) return false;
    if (label.contains("Server") && image.contains("desktop", Qt::CaseInsensitive)) return false;
    // The version is the first word after the system's name: "Ubuntu 24.04 LTS" gives "24.04",
    // which the file name must contain. A label with no number there, such as "Windows 11 Pro" for
    // the system "Windows 11", suits every version.
    const QString version = label.sliced(system.name.size()).trimmed().section(u' ', 0, 0);
    return version.isEmpty() || !version[0].isDigit() || image.contains(version);
}

// One system's image doesn't go by the name of another's template. What a person typed stays.
void VMCreationFormState::nameAfterImage() {
    const QString image = QFileInfo(*isoPath).fileName();
    const auto& system = m_hints.system;
    const QString someSystem = facts(*guestOS).displayName;
    // The image told no system and lent the machine its file name, so the template no longer
    // describes it. Its label is compared before the selection is cleared, since the comparison
    // looks the template up.
    if (!system && !m_nameOfImage.isEmpty()) {
        if (selectedTemplate() && *distroLabel == selectedTemplate()->name) distroLabel = someSystem;
        selectedTemplateID = std::nullopt;
    }
    if (!system || system->guestOS != *guestOS) return;
    const auto& templates = VMTemplateCatalog::allTemplates();
    const auto& systems = KnownSystem::all();
    const auto holds = [](const auto& rows, auto field, const QString& value) {
        return std::ranges::find(rows, value, field) != rows.end();
    };
    // A label is the person's own if it is neither the guest's general name, nor a template's, nor
    // a known system's.
    const bool isTyped = *distroLabel != someSystem && !holds(templates, &VMTemplateItem::name, *distroLabel) &&
                         !holds(systems, &KnownSystem::name, *distroLabel);
    if (isTyped || suits(*distroLabel, *system, image)) return;
    selectedTemplateID = std::nullopt;
    distroLabel = system->name;
    // With the name empty, effectiveName() falls back to the label that was just set.
    if (!hasOwnName()) name = QString();
    m_usualLogin = system->usualLogin;
    offerLogin();
}

// Who brings an installed Linux chose an account there, most likely of the same name as here. Kali's ready disks and
// cloud images bring their own.
QString VMCreationFormState::offeredLogin() const {
    // Reads the hints, the path and the disk switch, so callers must have updated these before
    // they ask for a login.
    const bool bringsLogin = m_hints.needsSeed || (m_hints.system && m_hints.system->name == "Kali Linux");
    const QString own = qEnvironmentVariable("USER");
    const bool isOwn = *guestOS == VMGuestOS::linux && bootDiskImportPath() && !bringsLogin && !own.isEmpty();
    return isOwn ? own : m_usualLogin;
}

void VMCreationFormState::offerLogin() {
    // The new offer is recorded in any case, but the field follows only if it still holds the old
    // one. A login that was typed stays.
    const QString given = std::exchange(m_given.sshUser, offeredLogin());
    if (*sshUser == given) sshUser = m_given.sshUser;
}

void VMCreationFormState::attachInstallerPath(const QString& path) { attach(path, ImageNameHints::of(path)); }

void VMCreationFormState::imageInstalls(const QString& system) {
    const auto hints = ImageNameHints::of(system);
    // The text goes through the same word table as a file name. If it names no known system, or
    // the one already found, nothing changes.
    if (hints.system && (!m_hints.system || m_hints.system->name != hints.system->name)) attach(*isoPath, hints);
}

void VMCreationFormState::attach(const QString& path, const ImageNameHints& hints) {
    // Compared with the previous image's hints, so it must run before they are replaced. Between
    // two images with the same need, the person's own setting survives.
    if (hints.needsSeed != m_hints.needsSeed) autoProvisionSeedISO = hints.needsSeed;
    m_hints = hints;
    forgetNameOfImage();
    // These loaders belonged to the previous image. They have to go before the templates below are
    // applied, which would otherwise fit the machine to them.
    m_loaders = {};
    isoPath = path;
    importAsBootDisk = hints.isBootDisk;
    // People tell their disks apart by these names. An installer may be one for the template that was chosen.
    const bool tellsSystem = hints.system || hints.guestOS == VMGuestOS::macOS;
    // A disk may replace a template's name, an installer only fills an empty one. The name loses
    // just its last suffix: "my-box.v2.iso" becomes "my-box.v2".
    if (!tellsSystem && !hasOwnName() && (hints.isBootDisk || name->isEmpty()))
        name = m_nameOfImage = QFileInfo(path).completeBaseName();
    const auto follow = [&] {
        // The system goes first, because its template sets a processor too. In the other order the
        // processor that the file name tells could be lost.
        if (hints.guestOS && hints.guestOS != *guestOS) selectGuestOS(*hints.guestOS);
        if (hints.architecture && hints.architecture != *architecture) selectArchitecture(*hints.architecture);
    };
    keepingTuning(follow);
    if (*guestOS == VMGuestOS::macOS) return;
    nameAfterImage();
    offerLogin();
    // Stands at the end because the templates applied above set a boot mode of their own.
    if (hints.needsLegacyBIOS) {
        architecture = VMArchitecture::x86_64QEMU;
        bootMode = VMBootMode::legacyBIOS;
    }
}

void VMCreationFormState::imageIsFor(VMArchitecture processor, VMBootMode mode) {
    if (mode != *bootMode) storageBus = VMHostFit::usualStorageBus(*guestOS, processor);
    // The template that was chosen may have no twin for that processor. What it promised stays.
    const auto& system = m_hints.system;
    const bool isOfTemplate = system && distroLabel->startsWith(system->name);
    // Copies the offer, because selectArchitecture() may replace m_given. For an image of the
    // chosen template's system, the sizes and ports offered before are then put back and recorded
    // as the offer.
    const auto follow = [&, given = m_given] {
        selectArchitecture(processor);
        if (!isOfTemplate) return;
        setSizes(given.sizes);
        selectedPortPresets = given.ports;
        m_given = tuning();
    };
    if (processor != *architecture) keepingTuning(follow);
    nameAfterImage();
    // Set after the templates, which would overwrite it.
    bootMode = mode;
}

void VMCreationFormState::imageStartsBy(const BootLoaders& found) {
    m_loaders = found;
    // Has to precede offerLogin(), whose answer depends on whether the image is a boot disk.
    if (startsOnlyAsDisk()) importAsBootDisk = true;
    VMMachineSpec machine = hardware();
    found.suit(machine);
    // The loaders adjust a copy of the form's hardware, and the form is touched only if that copy
    // came out different.
    if (machine != hardware()) imageIsFor(machine.architecture, machine.bootMode);
    offerLogin();
}

void VMCreationFormState::forgetNameOfImage() {
    // A name that was edited after the image lent it is kept.
    if (!m_nameOfImage.isEmpty() && *name == m_nameOfImage) name = QString();
    m_nameOfImage.clear();
}

// Takes back what belongs to the image itself: path, hints, loaders, lent name and seed. The
// system, processor and sizes it brought stay in the form.
void VMCreationFormState::detachInstaller() {
    if (m_hints.needsSeed) autoProvisionSeedISO = false;
    m_hints = {};
    forgetNameOfImage();
    m_loaders = {};
    isoPath = QString();
    importAsBootDisk = false;
    offerLogin();
}

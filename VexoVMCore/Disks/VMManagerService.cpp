/*
 * Turns a wanted record into a machine's folder, copies such a folder, and gives one up. Creating
 * and cloning go the same way: settle the record, fill a NewBundle, and commit it last, which
 * yields the path for the record. What copies, marks or deletes an existing machine first checks
 * that the claim covers its folder. Folder names come from the machine's name and identifier by
 * way of nameSlug().
 */
#include "VexoVMCore/Disks/VMManagerService.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Folded.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/NameSlug.h"
#include "VexoVMCore/Disks/NewBundle.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include <QDir>
#include <unistd.h>

static const QString bundleExtension = QStringLiteral(".vexovm");

QString VMManagerService::defaultName(VMGuestOS guestOS) {
    switch (guestOS) {
    case VMGuestOS::macOS: return QStringLiteral("macOS VM");
    case VMGuestOS::linux: return QStringLiteral("Linux VM");
    case VMGuestOS::windows: return QStringLiteral("Windows VM");
    case VMGuestOS::bsd: return QStringLiteral("BSD VM");
    case VMGuestOS::android: return QStringLiteral("Android VM");
    case VMGuestOS::other: return QStringLiteral("Other VM");
    }
    Q_UNREACHABLE();
}

VMMachineSpec VMManagerService::requestedMachine(VMMachineSpec wanted) {
    // Trimmed before the test, so a name of blanks gets the default too.
    wanted.name = wanted.name.trimmed();
    if (wanted.name.isEmpty()) wanted.name = defaultName(wanted.guestOS);
    if (wanted.distroLabel.isEmpty()) wanted.distroLabel = facts(wanted.guestOS).displayName;
    if (wanted.sshUsername.isEmpty()) wanted.sshUsername = QStringLiteral("user");
    // Overrides what was asked for, unlike the defaults above, which fill empty fields.
    if (wanted.guestOS == VMGuestOS::macOS) {
        wanted.storageBus = VMStorageBusType::virtioBlock;
        wanted.enableSecureBoot = false;
    }
    if (wanted.guestOS != VMGuestOS::linux)
        wanted.enableRosettaForLinux = wanted.enableRosettaCaching = wanted.enableNestedVirtualization = false;
    return wanted;
}

VMMachineSpec VMManagerService::fittedMachine(const VMMachineSpec& wanted, const HostVirtualizationCapabilities& host) {
    VMMachineSpec spec = requestedMachine(wanted);
    // Whole GB, rounded down, and at least 2: a host limit of 16.5 GB gives 16, one of 1 GB gives
    // 2. So the upper bound below can't fall under the lower one.
    const qint64 memoryLimit = qint64(qMax<quint64>(host.maxAllowedMemoryBytes, 2ull << 30) >> 30);
    // Raised to the host's minimum first and cut to the maximum after, so the maximum wins if they
    // conflict. With 2 and 8 as limits, 1 becomes 2 and 32 becomes 8.
    spec.cpuCount = qMin(qMax(spec.cpuCount, host.minAllowedCPUCount), VMHostFit::maxCPUCount(spec, host));
    spec.memoryGB = qBound(1, spec.memoryGB, memoryLimit);
    spec.diskSizeGB = qBound(4, spec.diskSizeGB, DiskAndAPFSSnapshotEngine::largestGB);
    // Can switch nesting off but not on.
    spec.enableNestedVirtualization &= VMHostFit::canNest(spec.architecture, host);
    spec.normalize();
    return spec;
}

VMMachineSpec VMManagerService::createMachine(const VMMachineSpec& wanted, const QString& storageRoot,
                                              const HostVirtualizationCapabilities& host) {
    VMMachineSpec spec = fittedMachine(wanted, host);
    NewBundle bundle(storageRoot);
    DiskAndAPFSSnapshotEngine::createSparseRawDisk(bundle.path(QStringLiteral("disk.img")), spec.diskSizeGB);
    // Last, once the disk is there: if making it throws, no folder gets the machine's name.
    spec.bundlePath = bundle.commit(spec.name, spec.id);
    return spec;
}

VMManagerService::Clone VMManagerService::cloneMachine(const VMMachineClaim& claim, const VMMachineSpec& source,
                                                       const QString& newName, const QString& storageRoot,
                                                       const VMDiskWork& work) {
    claim.mustCover(source.bundlePath);
    VMMachineSpec spec = NewBundle::recordFrom(source);
    spec.name = newName;
    // The clone gets these settings whatever the source had, so it doesn't inherit routing through
    // Tor or an exit country.
    spec.autoExpandDisk = true;
    spec.maxAutoExpandDiskGB = 256;
    spec.autoReclaimSSDOnShutdown = true;
    spec.autoRouteThroughTorOnBoot = false;
    spec.torPreferredExitCountry.clear();
    spec.normalize();

    NewBundle bundle(storageRoot);
    bundle.copies.add(source.diskImagePath(), bundle.path(QStringLiteral("disk.img")));
    // Which of these exist differs between machines, so a missing one is no error, while the disk
    // above is required. They keep their file names.
    for (const QString& file :
         {source.efiVariableStorePath(), source.x86VariableStorePath(), source.macAuxiliaryStoragePath()})
        bundle.copies.addIfPresent(file, bundle.path(QFileInfo(file).fileName()));
    bundle.addHardwareAndExtraDisks(source);
    bundle.copies.keep(work);
    spec.bundlePath = bundle.commit(spec.name, spec.id);
    // Asked after keep(), when the copying is settled.
    return {spec, bundle.copies.sharesBlocks()};
}

// A damaged record must not cost the user another folder.
static bool isBundle(const QString& path) {
    // An empty or relative path fails. A slash at the end does no harm, since cleaning drops it
    // before the extension is compared.
    return QDir::isAbsolutePath(path) && QDir::cleanPath(path).endsWith(bundleExtension);
}

void VMManagerService::requireChangeableBundle(const VMMachineSpec& machine) {
    // Comes first, because access() on a drive that doesn't answer can block.
    Platform::mustAnswer(machine.bundlePath);
    if (::access(QFile::encodeName(machine.bundlePath).constData(), W_OK) != 0)
        throw Platform::Files::Error(machine.bundlePath, Platform::systemError());
}

bool VMManagerService::markUnrecorded(const VMMachineClaim& claim, const VMMachineSpec& machine) {
    claim.mustCover(machine.bundlePath);
    // A folder that is already gone is no error here. The check for write access comes before the
    // mark, so one that can't be changed isn't marked.
    if (!isBundle(machine.bundlePath) || !OwnFiles::exists(machine.bundlePath)) return false;
    requireChangeableBundle(machine);
    Unrecorded::mark({machine.bundlePath});
    return true;
}

void VMManagerService::deleteMachineBundle(const VMMachineClaim& claim, const VMMachineSpec& machine) {
    claim.mustCover(machine.bundlePath);
    // Throws where markUnrecorded() returns false, so the caller doesn't take the folder for
    // deleted.
    if (!isBundle(machine.bundlePath))
        throw Platform::Files::Error(machine.bundlePath,
                                     vexoText("This isn't a machine's folder.", "Bu bir makinenin klasörü değil."));
    Unrecorded::remove({machine.bundlePath});
}

QString nameSlug(const QString& name) {
    std::u32string clean;
    // Works on whole code points, so a letter outside the basic plane isn't judged as two
    // surrogates. Marks are kept because they belong to the letters before them.
    for (const char32_t c : Platform::lowered(name).toStdU32String())
        clean += QChar::isLetterOrNumber(c) || QChar::isMark(c) || c == U'_' ? c : U'-';
    // Splitting and joining merges runs of hyphens and drops those at the ends: "my vm (2)!" is
    // "my-vm--2--" by now and becomes "my-vm-2". A name of nothing but signs ends up empty and
    // becomes "vm".
    const QString slug = QString::fromStdU32String(clean).split(u'-', Qt::SkipEmptyParts).join(u'-');
    return slug.isEmpty() ? QStringLiteral("vm") : slug;
}

QString VMManagerService::sanitizeBundleSlug(const QString& name) {
    // Cuts after 36 code points, not UTF-16 units, so no surrogate pair is split.
    return QString::fromStdU32String(nameSlug(name).toStdU32String().substr(0, 36));
}

QString VMManagerService::bundleFolderName(const QString& machineName, const QUuid& id) {
    // "My VM" with an identifier that begins 1a2b3c4d gives "my-vm-1a2b3c.vexovm". The six digits
    // tell machines of the same name apart.
    return sanitizeBundleSlug(machineName) + u'-' + id.toString(QUuid::WithoutBraces).left(6) + bundleExtension;
}

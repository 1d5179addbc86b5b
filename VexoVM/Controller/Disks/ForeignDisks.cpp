// Disks that come from elsewhere: another product's image, or an export in the network.
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/SecureBoot.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Shared/MissingQEMU.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Images/BootLoaders.h"
#include "VexoVMCore/Network/MachineNetwork.h"

namespace {

// What the work on the files hands back to the controller, which then applies it to the stored
// record through takeAsPrimary.
struct ImportedDisk {
    qint64 sizeGB;
    BootLoaders loaders;
};

// Its old machine's firmware knew where its loader lies. The new one is told, and nothing on the disk changes.
ImportedDisk importedDisk(VMMachineSpec machine, qint64 sizeGB) {
    // The image is read once for its boot loaders. The machine came by value, so suiting it below
    // changes only this copy. That has to happen before the boot mode is tested, because the mode
    // that counts is the one the new disk calls for, not the one the old record had.
    const ImportedDisk disk{sizeGB, BootLoaders::of(machine.diskImagePath(), {})};
    disk.loaders.suit(machine);
    // An entry is written only for EFI, and only if the loaders name something that needs one.
    // Other disks leave the firmware's variables as they are.
    if (machine.bootMode == VMBootMode::efi && !disk.loaders.needsEntry.isEmpty())
        Platform::SecureBoot::addBootEntry(machine.firmwareVariablesPath(), disk.loaders.needsEntry,
                                           MachineNetwork::guestArchitecture(machine), machine.enableSecureBoot);
    return disk;
}

// The machine boots from it: its firmware suits it, and no disc goes first, which may be an installer.
void takeAsPrimary(VMMachineSpec& machine, const ImportedDisk& disk, const std::optional<QString>& discBefore) {
    setDiskSize(machine, disk.sizeGB);
    disk.loaders.suit(machine);
    machine.hasCardBehindBridge = true;
    if (machine.isoInstallerPath == discBefore) machine.isoInstallerPath = std::nullopt; // else it was attached since
}

} // namespace

// A blank disk has nothing to lose, so the question is skipped. Otherwise confirmLoss gives no
// answer back: a caller that gets past this may replace the disk, and a refusal has to arrive as
// an exception.
QCoro::Task<> VMStudioDisks::confirmReplacingDisk(QUuid id, QString file, Asker by) {
    const VMMachineSpec machine = studio.requireMachine(id);
    if (co_await Platform::inBackground(DiskAndAPFSSnapshotEngine::isBlank, machine.diskImagePath())) co_return;
    co_await studio.confirmLoss(
        vexoText("Replace the disk of '{0}' with {1}?", "'{0}' diski {1} ile değiştirilsin mi?", {machine.name, file}),
        vexoText("Everything on its primary disk is erased. This can't be undone.",
                 "Birincil diskindeki her şey silinir. Bu işlem geri alınamaz."),
        vexoText("Replace Disk", "Diski Değiştir"), {.machine = id, .by = by});
}

// Fills the primary disk of a machine from an image. The file work runs first and the record is
// changed only after it has succeeded, so a failed import leaves the recorded size, firmware and
// installer disc as they were. Unlike importAndConvertExternalDisk, it asks nothing about the old
// disk itself.
Operation VMStudioDisks::importDisk(QUuid id, QString source, Asker by) {
    const VMMachineSpec before = studio.requireMachine(id);
    const QString file = QFileInfo(source).fileName(), name = before.name;
    // The source and the path of qemu-img are copied into the lambda, while the claim and the
    // machine are handed to it by workOnFiles.
    const auto import = [source, qemuImg = studio.hostCapabilities->qemuImgPath](
                            const VMMachineClaim& claim, const VMMachineSpec& machine,
                            const VMDiskWork& work) -> std::optional<ImportedDisk> {
        // A missing qemu-img is turned into an empty result, since its alert must be awaited and
        // neither this plain lambda nor a catch block can do that. Every other disk error goes on
        // to the caller.
        try {
            const qint64 sizeGB = DiskAndAPFSSnapshotEngine::importPrimaryDiskImage(
                claim, source, machine.diskImagePath(), machine.diskSizeGB, qemuImg, work);
            // Passes on the size that the import reports, which need not be the size the machine
            // was recorded with.
            return importedDisk(machine, sizeGB);
        } catch (const VMDiskError& error) {
            if (error.kind != VMDiskError::Kind::qemuImgNotInstalled) throw;
            return std::nullopt;
        }
    };
    const auto imported = co_await studio.work().workOnFiles(
        id, VMMachineClaim::Use::importing, import,
        vexoText("Importing bootable disk '{0}' into '{1}'…", "'{0}' önyüklenebilir diski '{1}' içine aktarılıyor…",
                 {file, name}));
    // Stands before the update, so that without qemu-img the record stays untouched and the result
    // below is known to hold a disk.
    if (!imported.result) throw co_await presentMissingQEMUAlert(studio, true, name, before.architecture, by);
    // The disc is compared with the one recorded before the work. A setup that is still pending
    // also loses its image path, as that image is now on the disk.
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        takeAsPrimary(machine, *imported.result, before.isoInstallerPath);
        if (machine.pendingSetup) machine.pendingSetup->diskImage.clear();
    });
    studio.refreshDiskAndHibernationCache();
    // Success is reported only after the changed record has been stored.
    co_await studio.work().stored();
    co_return {vexoText("Imported bootable disk '{0}' ({1} GB) into '{2}'.",
                        "'{0}' diski ({1} GB) '{2}' makinesine başarıyla aktarıldı.",
                        {file, imported.result->sizeGB, name})};
}

// Takes one of two ways once a file is chosen. An unfinished machine just notes the file and lets
// finishSetup do the rest. A finished one has its disk replaced here, after the question about its
// loss, the authorization of a locked machine and a second guard.
Operation VMStudioDisks::importAndConvertExternalDisk(QUuid id) {
    const QString name = studio.requireMachine(id).name;
    if (studio.settingUpVMIDs.contains(id)) throw stillSettingUp(name);
    // Checked before the machine is stopped or a file is asked for, because the conversion can't
    // be done without the tool.
    if (!studio.hostCapabilities->qemuImgPath) throw co_await presentMissingQEMUAlert(studio, true, name);
    const VMStudioViewModel::MutationGuard guard{
        .title = vexoText("Stop '{0}' to Import Disk Image", "Disk İmajı İçe Aktarmak İçin '{0}' Kapatılmalı", {name}),
        .detail = vexoText(
            "'{0}' must be shut down before replacing its primary disk with a converted QCOW2/VHDX/VMDK/VDI image.",
            "Birincil diski dönüştürülmüş QCOW2/VHDX/VMDK/VDI imajıyla değiştirmeden önce '{0}' kapatılmalıdır.",
            {name})};
    co_await studio.ensureStopped(id, guard);
    QStringList kinds{"qcow2", "vhdx", "vmdk", "vdi"};
    if (studio.isUnfinished(id)) kinds += {"img", "raw"}; // which a creation takes as well
    const QString source = co_await studio.work().chooseFile({.extensions = kinds});
    if (studio.isUnfinished(id)) { // then it is the one that the machine lacks
        // The chosen file becomes the setup's only source: a download address left beside it would
        // name a second one.
        studio.updateMachine(id, [&](VMMachineSpec& machine) {
            machine.pendingSetup->diskImage = source;
            machine.pendingSetup->downloadURL.clear();
        });
        co_return co_await studio.finishSetup(id);
    }
    const QString file = QFileInfo(source).fileName();
    co_await confirmReplacingDisk(id, file);
    co_await studio.authorizeLockedVMIfNeeded(
        id, vexoText("Replace the disk of locked VM '{0}'", "Kilitli '{0}' makinesi için: Diski Değiştir", {name}));
    co_await studio.guardMutationAllowed(id, guard); // it may have run while the questions stood

    // Both checks run with the claim in hand and before the conversion writes to the disk's path.
    // They are needed in spite of the guard above, as the machine handed in here may differ from
    // the one the guard saw.
    const auto convert = [source, tool = studio.hostCapabilities->qemuImgPath](
                             const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work) {
        SavedMemory(machine).mustNotExist();
        VMManagerService::requireChangeableBundle(machine);
        DiskAndAPFSSnapshotEngine::convertExternalDiskToRaw(claim, source, machine.diskImagePath(), tool, work);
        // The conversion returns no size, so it is read from the finished raw image.
        return importedDisk(machine, DiskAndAPFSSnapshotEngine::sizeInGB(machine.diskImagePath()));
    };
    // Noted right before the work. If this is disc A and someone attaches disc B during the
    // conversion, takeAsPrimary sees a different path and keeps B. If it is still A, it is taken
    // out.
    const auto disc = studio.requireMachine(id).isoInstallerPath;
    const auto converted = co_await studio.work().workOnFiles(
        id, VMMachineClaim::Use::importing, convert, vexoText("Converting {0}…", "{0} dönüştürülüyor…", {file}));
    studio.updateMachine(id, [&](VMMachineSpec& machine) { takeAsPrimary(machine, converted.result, disc); });
    disksChanged();
    co_await studio.work().stored();
    co_return {vexoText("Converted {0} to raw disk.", "{0} ham diske dönüştürüldü.", {file})};
}

// True if the machine boots by EFI, firmware for its architecture is installed, and that firmware
// can't read the variables. Without installed firmware nothing can be judged, so the answer is no.
// Saved memory also makes it no, unless this start gives it up: a hibernated machine that is to
// resume keeps the settings it was saved with.
static bool hasForeignFirmware(const VMMachineSpec& machine, bool givesUpMemory) {
    const auto architecture = MachineNetwork::guestArchitecture(machine);
    return machine.bootMode == VMBootMode::efi && Platform::Firmware::isInstalled(architecture) &&
           !Platform::Firmware::reads(architecture, machine.firmwareVariablesPath()) &&
           (givesUpMemory || !machine.hasHibernatedState());
}

// Does nothing, and takes no claim, unless hasForeignFirmware says so. The person is told only
// after the settings have been replaced.
QCoro::Task<> VMStudioDisks::renewForeignFirmware(QUuid id, bool givesUpMemory) {
    if (!co_await Platform::inBackground(hasForeignFirmware, studio.requireMachine(id), givesUpMemory)) co_return;
    const auto renew = [](const VMMachineClaim&, const VMMachineSpec& machine, const VMDiskWork&) {
        const QString settings = machine.firmwareVariablesPath();
        // The old settings are moved aside under the ending .foreign and not deleted. With their
        // path free, the machine no longer starts from them.
        Platform::Files::moveOver(settings, settings + ".foreign");
        // Called for the boot entry it may add to the new settings. The returned disk isn't used,
        // so the recorded size and installer disc stay as they are.
        importedDisk(machine, machine.diskSizeGB); // the old ones knew where its boot loader lies
    };
    co_await studio.work().workOnFiles(id, VMMachineClaim::Use::running, renew);
    const QString name = studio.requireMachine(id).name;
    studio.note(
        vexoText("'{0}' has firmware settings from another kind of computer, and starts with new ones.",
                 "'{0}' başka tür bir bilgisayardan gelen ürün yazılımı ayarlarına sahip; yenileriyle başlıyor.",
                 {name}),
        id);
}

// Only records the address: no connection is tried here, so an export that can't be reached is
// attached all the same. The address is trimmed first, and both checks work on the trimmed text.
Operation VMStudioDisks::addNBDDisk(QUuid id, QString name, QString urlString, bool readOnly) {
    const QString machineName = studio.requireMachine(id).name, address = urlString.trimmed();
    // Before the guard, which may discard saved memory.
    if (!address.startsWith("nbd://", Qt::CaseInsensitive) && !address.startsWith("nbds://", Qt::CaseInsensitive))
        throw Platform::Error(
            vexoText("NBD URL must start with nbd:// or nbds://", "NBD adresi nbd:// veya nbds:// ile başlamalıdır."));
    if (const QUrl url(address); !url.isValid() || url.host().isEmpty())
        throw Platform::Error(vexoText("NBD URL must name a host, as in nbd://host:10809/export",
                                       "NBD adresi bir sunucu içermelidir, örneğin nbd://host:10809/export"));
    co_await studio.guardMutationAllowed(
        id,
        {.title = vexoText("Stop '{0}' to Attach NBD Disk", "NBD Diski Bağlamak İçin '{0}' Kapatılmalı", {machineName}),
         .detail = vexoText("'{0}' must be shut down before attaching a remote NBD block device.",
                            "Uzak NBD ağ diski bağlamadan önce '{0}' kapatılmalıdır.", {machineName})});
    // The id is made here and also returned, so the caller can refer to the new disk. An empty
    // name becomes "NBD Disk".
    const VMNetworkBlockDisk disk{
        .id = QUuid::createUuid(), .name = name.isEmpty() ? "NBD Disk" : name, .nbdURL = address, .readOnly = readOnly};
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.nbdDisks.append(disk); });
    co_return {vexoText("Attached remote NBD disk: {0}", "Uzak NBD diski bağlandı: {0}", {address}), disk.id};
}

Operation VMStudioDisks::removeNBDDisk(QUuid diskID, QUuid id) {
    const QString name = studio.requireMachine(id).name;
    co_await studio.guardMutationAllowed(
        id, {.title = vexoText("Stop '{0}' to Remove NBD Disk", "NBD Diskini Kaldırmak İçin '{0}' Kapatılmalı", {name}),
             .detail = vexoText("'{0}' must be shut down before detaching a remote NBD disk.",
                                "Uzak NBD diskini ayırmadan önce '{0}' kapatılmalıdır.", {name})});
    // Matches by id. If no disk has it, the list stays as it is and the operation still succeeds.
    // No file of the machine is involved, so workOnFiles isn't needed.
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        machine.nbdDisks.removeIf([&](const VMNetworkBlockDisk& disk) { return disk.id == diskID; });
    });
    co_return {};
}

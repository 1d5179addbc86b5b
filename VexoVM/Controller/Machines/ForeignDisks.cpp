// Disks that come from elsewhere: another product's image, or an export in the network.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/SavedMemory.h"

// Replaces a machine's primary disk with a converted image, and attaches or detaches disks reached
// over NBD. An import forks once a file is chosen: an unfinished machine takes the image into its
// pending setup, while a finished one goes through the loss question, the lock and the guard
// before the conversion overwrites its disk. The record then takes its size from the converted
// file. NBD disks exist here only as entries in the record, so they need the guard but no claim on
// files.
QCoro::Task<> VMStudioViewModel::Private::confirmReplacingDisk(QUuid id, QString file) {
    const VMMachineSpec machine = studio.requireMachine(id);
    // Allocated bytes decide, not the file's length: a sparse 64 GB image that was never written
    // to has 0 of them, and is replaced without a question.
    if (co_await Platform::inBackground(DiskAndAPFSSnapshotEngine::actualAllocatedBytes, machine.diskImagePath()) == 0)
        co_return;
    co_await studio.confirmLoss(vexoText("Replace the disk of '" + machine.name + "' with " + file + "?",
                                         "'" + machine.name + "' diski " + file + " ile değiştirilsin mi?"),
                                vexoText("Everything on its primary disk is erased. This can't be undone.",
                                         "Birincil diskindeki her şey silinir. Bu işlem geri alınamaz."),
                                vexoText("Replace Disk", "Diski Değiştir"));
}

Operation VMStudioViewModel::importAndConvertExternalDisk(QUuid id) {
    const QString name = requireMachine(id).name;
    // Turns away a machine whose setup is running. One whose setup is merely unfinished passes,
    // and takes the branch after the file chooser.
    if (settingUpVMIDs.contains(id)) throw m->isSettingUp(name);
    // The alert is awaited first and its result thrown, so nothing below runs without a path to
    // the tool.
    if (!hostCapabilities->qemuImgPath) throw co_await m->presentMissingQEMUAlert(true, name);
    const MutationGuard guard{
        .actionTitleEN = "Import Disk Image",
        .actionTitleTR = "Disk İmajı İçe Aktarmak",
        .detailEN = "'" + name +
                    "' must be shut down before replacing its primary disk with a converted QCOW2/VHDX/VMDK/VDI image.",
        .detailTR = "Birincil diski dönüştürülmüş QCOW2/VHDX/VMDK/VDI imajıyla değiştirmeden önce '" + name +
                    "' kapatılmalıdır."};
    // Clears blockHibernated in its own copy of the guard. The question about saved memory thus
    // waits until a file is chosen and the loss confirmed, and backing out before that costs
    // nothing.
    co_await m->ensureStopped(id, guard);
    QStringList kinds{"qcow2", "vhdx", "vmdk", "vdi"};
    if (m->isUnfinished(id)) kinds += {"img", "raw"}; // which a creation takes as well
    const QString source = co_await work().chooseFile({.extensions = kinds});
    // Asked again rather than remembered, since the setup may have been finished while the chooser
    // was open.
    if (m->isUnfinished(id)) { // then it is the one that the machine lacks
        updateMachine(id, [&](VMMachineSpec& machine) {
            machine.pendingSetup->diskImage = source;
            // Leaves the chosen file as the only source, so the setup has no download to prefer
            // over it.
            machine.pendingSetup->downloadURL.clear();
        });
        co_return co_await finishSetup(id);
    }
    const QString file = QFileInfo(source).fileName();
    co_await m->confirmReplacingDisk(id, file);
    // The guard above names no locked action, so the lock is asked for here, ahead of the last
    // check.
    co_await authorizeLockedVMIfNeeded(id, "Replace the disk of", "Diski Değiştir");
    co_await guardMutationAllowed(id, guard); // it may have run while the questions stood

    const auto convert = [source, tool = hostCapabilities->qemuImgPath](
                             const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work) {
        SavedMemory(machine).mustNotExist();
        VMManagerService::requireChangeableBundle(machine);
        DiskAndAPFSSnapshotEngine::convertExternalDiskToRaw(claim, source, machine.diskImagePath(), tool, work);
        // An image brings its own size: a 40 GB one in place of a 64 GB disk has to be recorded as
        // 40.
        return diskSizeInGB(machine.diskImagePath());
    };
    const auto converted = co_await work().workOnFiles(id, VMMachineClaim::Use::importing, convert,
                                                       vexoText("Converting " + file + "…", file + " dönüştürülüyor…"));
    updateMachine(id, [&](VMMachineSpec& machine) { setDiskSize(machine, converted.result); });
    m->disksChanged();
    co_await work().stored();
    co_return {vexoText("Converted " + file + " to raw disk.", file + " ham diske dönüştürüldü.")};
}

// Checks the form of the address only; no connection is tried, so a server that is down can still
// be attached.
Operation VMStudioViewModel::addNBDDisk(QUuid id, QString name, QString urlString, bool readOnly) {
    const QString machineName = requireMachine(id).name, address = urlString.trimmed();
    // Before the guard, which may discard saved memory.
    if (!address.startsWith("nbd://", Qt::CaseInsensitive) && !address.startsWith("nbds://", Qt::CaseInsensitive))
        throw Platform::Error(
            vexoText("NBD URL must start with nbd:// or nbds://", "NBD adresi nbd:// veya nbds:// ile başlamalıdır."));
    if (const QUrl url(address); !url.isValid() || url.host().isEmpty())
        throw Platform::Error(vexoText("NBD URL must name a host, as in nbd://host:10809/export",
                                       "NBD adresi bir sunucu içermelidir, örneğin nbd://host:10809/export"));
    co_await guardMutationAllowed(
        id, {.actionTitleEN = "Attach NBD Disk",
             .actionTitleTR = "NBD Diski Bağlamak",
             .detailEN = "'" + machineName + "' must be shut down before attaching a remote NBD block device.",
             .detailTR = "Uzak NBD ağ diski bağlamadan önce '" + machineName + "' kapatılmalıdır."});
    // The ID is made here and returned with the message, so the caller can refer to the new disk.
    const VMNetworkBlockDisk disk{
        .id = QUuid::createUuid(), .name = name.isEmpty() ? "NBD Disk" : name, .nbdURL = address, .readOnly = readOnly};
    updateMachine(id, [&](VMMachineSpec& machine) { machine.nbdDisks.append(disk); });
    co_return {vexoText("Attached remote NBD disk: " + address, "Uzak NBD diski bağlandı: " + address), disk.id};
}

// An ID that matches no disk still passes through the guard, then removes nothing.
Operation VMStudioViewModel::removeNBDDisk(QUuid diskID, QUuid id) {
    const QString name = requireMachine(id).name;
    co_await guardMutationAllowed(id,
                                  {.actionTitleEN = "Remove NBD Disk",
                                   .actionTitleTR = "NBD Diskini Kaldırmak",
                                   .detailEN = "'" + name + "' must be shut down before detaching a remote NBD disk.",
                                   .detailTR = "Uzak NBD diskini ayırmadan önce '" + name + "' kapatılmalıdır."});
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.nbdDisks.removeIf([&](const VMNetworkBlockDisk& disk) { return disk.id == diskID; });
    });
    co_return {};
}

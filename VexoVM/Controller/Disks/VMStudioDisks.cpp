/*
 * Grows the primary disk of a machine, adds and removes secondary ones, and starts the compaction
 * that follows a shutdown. Each change to a disk goes the same way: a guard first sees to it that
 * the machine may be changed, workOnFiles then runs a lambda on the files under a claim, and
 * updateMachine writes the outcome to the record. The lambdas test again for saved memory, since
 * time passes between the guard and the claim. Files and record are changed in an order that suits
 * the direction: a new file exists before it is recorded, and an old one is discarded after its
 * record is gone.
 */
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Disks/VMManagerService.h"

using Use = VMMachineClaim::Use;

// Subscribes to machines coming to rest. The handler captures this object and passes the status
// from before the change along, which machineCameToRest needs to tell a shutdown from a repeated
// report.
VMStudioDisks::VMStudioDisks(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    on(studio.events.machineCameToRest,
       [this](const QUuid& id, const VMRuntimeStatus& before) { machineCameToRest(id, before); });
}

Operation VMStudioDisks::expandPrimaryDisk(QUuid id, qint64 addGB) {
    const VMMachineSpec machine = studio.requireMachine(id);
    // Grows by at least 8 GB: 3, 0 or a negative number all become 8, while 20 stays 20. So a disk
    // can't be shrunk this way.
    const qint64 increment = qMax<qint64>(addGB, 8);
    const QString name = machine.name, added = QString::number(increment);
    // Before the question, whose answer may discard the saved memory.
    if (machine.diskSizeGB + increment > DiskAndAPFSSnapshotEngine::largestGB)
        throw VMDiskError::invalidSize(machine.diskSizeGB + increment);
    co_await studio.guardMutationAllowed(
        id,
        {.title = vexoText("Stop '{0}' to Expand Virtual Disk", "Sanal Diski Büyütmek İçin '{0}' Kapatılmalı", {name}),
         .detail = vexoText("'{0}' must be shut down before expanding its virtual disk by +{1} GB.",
                            "Sanal diski +{1} GB büyütmeden önce '{0}' kapatılmalıdır.", {name, added})});

    co_await studio.confirmCutOffDisks(id, Asker::person);

    // Adds to the size of the machine handed in, not to the copy read before the questions, as the
    // record may have changed since. A disk of 64 GB with an increment of 8 is expanded to 72, and
    // this number goes into the record.
    const auto expand = [increment](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        SavedMemory(machine).mustNotExist();
        const qint64 sizeGB = machine.diskSizeGB + increment;
        DiskAndAPFSSnapshotEngine::expandSparseRawDisk(claim, machine.diskImagePath(), sizeGB);
        return sizeGB;
    };
    const auto expanded = co_await studio.work().workOnFiles(id, Use::growing, expand);
    // Reached only if the file has grown, so a failure leaves the old size recorded. The flag
    // marks that the guest's partition still has to follow, because only the disk around it is
    // larger so far.
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        setDiskSize(machine, expanded.result);
        machine.pendingAutoGrowPartition = true;
    });
    co_await studio.work().stored();
    co_return {
        vexoText("Expanded '{0}' virtual disk to {1} GB (sparse — guest partition auto-grows on next boot).",
                 "'{0}' sanal diski {1} GB'a büyütüldü (seyrek — misafir bölümü bir sonraki açılışta otomatik büyür).",
                 {name, expanded.result})};
}

Operation VMStudioDisks::addSecondaryDisk(QUuid id, QString name, qint64 sizeGB) {
    const VMMachineSpec machine = studio.requireMachine(id);
    co_await studio.guardMutationAllowed(
        id, {.title = vexoText("Stop '{0}' to Attach Secondary Disk", "İkincil Disk Eklemek İçin '{0}' Kapatılmalı",
                               {machine.name}),
             .detail = vexoText("'{0}' must be shut down before attaching a new VirtIO block disk.",
                                "Yeni VirtIO veri diski eklemeden önce '{0}' kapatılmalıdır.", {machine.name})});

    // Both checks come before the creation, so a refusal leaves no new file behind. The result is
    // the new disk's description, which the update below appends to the record.
    const auto create = [name, sizeGB](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        SavedMemory(machine).mustNotExist();
        VMManagerService::requireChangeableBundle(machine);
        return DiskAndAPFSSnapshotEngine::createSecondaryDisk(claim, machine, name, sizeGB, false);
    };
    const auto created = co_await studio.work().workOnFiles(id, Use::growing, create);
    const VMExtraDisk& disk = created.result;
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.extraDisks.append(disk); });
    const QStringList made{machine.extraDiskPath(disk)};
    co_await studio.work().stored(made);
    co_return {vexoText("Attached secondary disk '{0}' ({1} GB).", "İkincil disk '{0}' ({1} GB) eklendi.",
                        {disk.name, disk.sizeGB})};
}

// Removes a disk in three steps: its file is marked as unrecorded, its entry leaves the record,
// and then the file is discarded. In this order the record doesn't name a file that has already
// gone.
Operation VMStudioDisks::removeSecondaryDisk(QUuid diskID, QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const auto disk = std::ranges::find(machine.extraDisks, diskID, &VMExtraDisk::id);
    // An unknown disk ends the operation before any question, and without a text of its own.
    if (disk == machine.extraDisks.end()) throw Declined();
    co_await studio.guardMutationAllowed(
        id, {.title = vexoText("Stop '{0}' to Remove Secondary Disk", "İkincil Diski Kaldırmak İçin '{0}' Kapatılmalı",
                               {machine.name}),
             .detail =
                 vexoText("'{0}' must be shut down before detaching secondary disk '{1}'.",
                          "'{1}' ikincil diskini kaldırmadan önce '{0}' kapatılmalıdır.", {machine.name, disk->name})});

    // Copies the disk itself, not the iterator, so the lambda doesn't depend on the list it was
    // found in.
    const auto giveUp = [disk = *disk](const VMMachineClaim&, const VMMachineSpec& machine, const VMDiskWork&) {
        SavedMemory(machine).mustNotExist();
        VMManagerService::requireChangeableBundle(machine);
        QStringList files;
        // If no path can be formed, the list of files stays empty. The entry is still removed from
        // the record below, and there is nothing to discard, so a damaged entry can be got rid of.
        try {
            files.append(machine.extraDiskPath(disk));
        } catch (const Platform::Files::Error&) {
            // A damaged record names no file of this machine.
        }
        Unrecorded::mark(files);
        return files;
    };
    const auto given = co_await studio.work().workOnFiles(id, Use::growing, giveUp);
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        machine.extraDisks.removeIf([&](const VMExtraDisk& disk) { return disk.id == diskID; });
    });
    co_await studio.work().discard(given.result);
    co_return {};
}

// Asks before the removal and leaves all checks to it. An unknown disk or an active machine skips
// the question, since the removal declines the first and guards against the second.
Operation VMStudioDisks::promptRemoveSecondaryDisk(QUuid diskID, QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const auto disk = std::ranges::find(machine.extraDisks, diskID, &VMExtraDisk::id);
    // A machine that runs keeps its disks: the removal says so itself.
    if (disk != machine.extraDisks.end() && !facts(studio.status(id).state).isActive)
        co_await studio.confirmLoss(vexoText("Remove '{0}'?", "'{0}' kaldırılsın mı?", {disk->name}),
                                    vexoText("Everything on this disk is erased. This can't be undone.",
                                             "Bu diskteki her şey silinir. Bu işlem geri alınamaz."),
                                    vexoText("Remove Disk", "Diski Kaldır"),
                                    {.machine = id, .holds = whileAtRest(studio, id)});
    co_return co_await removeSecondaryDisk(diskID, id);
}

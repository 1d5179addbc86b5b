// What a machine is built from: its disks, archives of it, and its port forwards.
#include "Platform/Foundation/Files.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/SavedMemory.h"
#include "VexoVMCore/Disks/Unrecorded.h"

using Use = VMMachineClaim::Use;

// Checks the size limit on the record first, then asks, then grows the file, and changes the
// record last. If the expansion throws, the record keeps its old size.
Operation VMStudioViewModel::expandPrimaryDisk(QUuid id, qint64 addGB) {
    const VMMachineSpec machine = requireMachine(id);
    // Lifts a smaller, zero or negative request to 8: with addGB 3, a 64 GB disk becomes 72 GB,
    // and the texts say +8.
    const qint64 increment = qMax<qint64>(addGB, 8);
    const QString name = machine.name, added = QString::number(increment);
    // Before the question, whose answer may discard the saved memory.
    if (machine.diskSizeGB + increment > DiskAndAPFSSnapshotEngine::largestGB)
        throw VMDiskError::invalidSize(machine.diskSizeGB + increment);
    co_await guardMutationAllowed(
        id, {.actionTitleEN = "Expand Virtual Disk",
             .actionTitleTR = "Sanal Diski Büyütmek",
             .detailEN = "'" + name + "' must be shut down before expanding its virtual disk by +" + added + " GB.",
             .detailTR = "Sanal diski +" + added + " GB büyütmeden önce '" + name + "' kapatılmalıdır."});

    // Works from the record it is handed, which hides the copy taken at the start. The guard may
    // have waited for an answer in between, so the new size is added up afresh.
    const auto expand = [increment](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        // The guard has dealt with saved memory already. This looks once more under the claim,
        // since the machine may have been started and hibernated after the guard returned.
        SavedMemory(machine).mustNotExist();
        const qint64 sizeGB = machine.diskSizeGB + increment;
        DiskAndAPFSSnapshotEngine::expandSparseRawDisk(claim, machine.diskImagePath(), sizeGB);
        return sizeGB;
    };
    const auto expanded = co_await work().workOnFiles(id, Use::growing, expand);
    // The record takes the size that the work returned, not one computed from the copy above, so
    // it matches what the file was grown to.
    updateMachine(id, [&](VMMachineSpec& machine) {
        setDiskSize(machine, expanded.result);
        // Growing the image leaves the guest's partition at its old size. The flag keeps that step
        // for the next boot, as the message promises.
        machine.pendingAutoGrowPartition = true;
    });
    // Comes before the message, so a failure to store is not reported as a success.
    co_await work().stored();
    const QString size = QString::number(expanded.result);
    co_return {vexoText("Expanded '" + name + "' virtual disk to " + size +
                            " GB (sparse — guest partition auto-grows on next boot).",
                        "'" + name + "' sanal diski " + size +
                            " GB'a büyütüldü (seyrek — misafir bölümü bir sonraki açılışta otomatik büyür).")};
}

// Hands name and sizeGB on unchecked. What is recorded and reported comes from the VMExtraDisk
// that createSecondaryDisk returns, not from the arguments.
Operation VMStudioViewModel::addSecondaryDisk(QUuid id, QString name, qint64 sizeGB) {
    const VMMachineSpec machine = requireMachine(id);
    co_await guardMutationAllowed(
        id, {.actionTitleEN = "Attach Secondary Disk",
             .actionTitleTR = "İkincil Disk Eklemek",
             .detailEN = "'" + machine.name + "' must be shut down before attaching a new VirtIO block disk.",
             .detailTR = "Yeni VirtIO veri diski eklemeden önce '" + machine.name + "' kapatılmalıdır."});

    const auto create = [name, sizeGB](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        SavedMemory(machine).mustNotExist();
        VMManagerService::requireChangeableBundle(machine);
        return DiskAndAPFSSnapshotEngine::createSecondaryDisk(claim, machine, name, sizeGB, false);
    };
    const auto created = co_await work().workOnFiles(id, Use::growing, create);
    const VMExtraDisk& disk = created.result;
    // Appends to the current record only once the file exists, so a failed creation leaves no
    // entry for a disk that was never made.
    updateMachine(id, [&](VMMachineSpec& machine) { machine.extraDisks.append(disk); });
    // Unlike an expansion, this has made a new file, so its path goes along to stored().
    const QStringList made{machine.extraDiskPath(disk)};
    co_await work().stored(made);
    const QString size = QString::number(disk.sizeGB);
    co_return {vexoText("Attached secondary disk '" + disk.name + "' (" + size + " GB).",
                        "İkincil disk '" + disk.name + "' (" + size + " GB) eklendi.")};
}

// Works in three steps: mark the file, drop the disk from the record, delete the file. Deleting
// first could leave a record that names a missing file if the work broke off in between.
Operation VMStudioViewModel::removeSecondaryDisk(QUuid diskID, QUuid id) {
    const VMMachineSpec machine = requireMachine(id);
    const auto disk = std::ranges::find(machine.extraDisks, diskID, &VMExtraDisk::id);
    // An unknown ID ends here, before a question that might cost the machine its saved memory.
    if (disk == machine.extraDisks.end()) throw Declined();
    co_await guardMutationAllowed(
        id,
        {.actionTitleEN = "Remove Secondary Disk",
         .actionTitleTR = "İkincil Diski Kaldırmak",
         .detailEN = "'" + machine.name + "' must be shut down before detaching secondary disk '" + disk->name + "'.",
         .detailTR = "'" + disk->name + "' ikincil diskini kaldırmadan önce '" + machine.name + "' kapatılmalıdır."});

    const auto giveUp = [disk = *disk](const VMMachineClaim&, const VMMachineSpec& machine, const VMDiskWork&) {
        SavedMemory(machine).mustNotExist();
        VMManagerService::requireChangeableBundle(machine);
        // Stays empty when extraDiskPath throws. The rest then runs with an empty list, so a
        // damaged entry can still be taken off the record.
        QStringList files;
        try {
            files.append(machine.extraDiskPath(disk));
        } catch (const Platform::Files::Error&) {
            // A damaged record names no file of this machine.
        }
        Unrecorded::mark(files);
        return files;
    };
    const auto given = co_await work().workOnFiles(id, Use::growing, giveUp);
    // Looks the disk up by ID in the current record, so disks added to the list since the copy was
    // taken stay.
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.extraDisks.removeIf([&](const VMExtraDisk& disk) { return disk.id == diskID; });
    });
    // Takes the list of files along by value; it holds the same paths that were marked under the
    // claim.
    const auto remove = [files = given.result] { Unrecorded::remove(files); };
    co_await work().discard(remove);
    co_return {};
}

// Puts the question about the loss in front of removeSecondaryDisk. An unknown disk skips the
// question too, and the removal then declines it.
Operation VMStudioViewModel::promptRemoveSecondaryDisk(QUuid diskID, QUuid id) {
    const VMMachineSpec machine = requireMachine(id);
    const auto disk = std::ranges::find(machine.extraDisks, diskID, &VMExtraDisk::id);
    // A machine that runs keeps its disks: the removal says so itself.
    if (disk != machine.extraDisks.end() && !facts(status(id).state).isActive)
        co_await confirmLoss(vexoText("Remove '" + disk->name + "'?", "'" + disk->name + "' kaldırılsın mı?"),
                             vexoText("Everything on this disk is erased. This can't be undone.",
                                      "Bu diskteki her şey silinir. Bu işlem geri alınamaz."),
                             vexoText("Remove Disk", "Diski Kaldır"));
    co_return co_await removeSecondaryDisk(diskID, id);
}

// Compressed, it may fit all the same: the person decides.
QCoro::Task<> VMStudioViewModel::Private::confirmArchiveFits(QUuid id, QString target) {
    // The record is copied into the lambda here, before the work goes to the background, so that
    // work never reaches into the studio.
    const auto measure = [machine = studio.requireMachine(id), target] {
        return DiskAndAPFSSnapshotEngine::mayOutgrowDrive(machine, target);
    };
    const auto size = co_await Platform::inBackground(measure);
    // No size means that there is nothing to warn of, and the export goes on without a question.
    if (!size) co_return;
    const QString packed = VexoByteFormatter::format(*size);
    co_await studio.confirmLoss(
        vexoText("The archive may not fit on this drive", "Arşiv bu sürücüye sığmayabilir"),
        vexoText(
            "The drive is formatted with FAT and takes no file over 4 GB. The archive packs " + packed +
                ", and the export fails if more than 4 GB are left of that. Choose another drive, or format this "
                "one with exFAT.",
            "Sürücü FAT ile biçimlendirilmiş ve 4 GB'tan büyük dosya kabul etmiyor. Arşiv " + packed +
                " veriyi sıkıştırır; geriye 4 GB'tan fazlası kalırsa dışa aktarma başarısız olur. Başka bir sürücü "
                "seçin ya da bunu exFAT ile biçimlendirin."),
        vexoText("Export Anyway", "Yine de Dışa Aktar"));
}

// Questions come in the order in which they can be answered: the machine must be set up and at
// rest, then a target is chosen, and only then can its drive be judged. No archive is written
// before all of them have passed.
Operation VMStudioViewModel::exportPortableArchive(QUuid id) {
    const VMMachineSpec machine = requireMachine(id);
    const QString name = machine.name;
    m->requireSetUp(id);
    // With blockHibernated off, saved memory neither raises a question nor gets discarded. An
    // export leaves the disks as they are, so that memory still fits them.
    co_await guardMutationAllowed(
        id, {.actionTitleEN = "Export Portable Archive",
             .actionTitleTR = "Arşiv Dışa Aktarmak",
             .detailEN = "'" + name + "' is currently running — stop the VM first before exporting a portable archive.",
             .detailTR = "'" + name + "' şu an çalışıyor — taşınabilir arşiv çıkarmadan önce VM'i kapatın.",
             .blockHibernated = false,
             .lockedActionEN = "Export",
             .lockedActionTR = "Dışa Aktar"});
    const std::optional<QString> target = co_await desktop.chooseTarget(
        {.name = VMManagerService::sanitizeBundleSlug(name) + ".vexovm.tar.gz", .extensions = {"tar.gz", "tgz"}});
    if (!target) throw Declined();
    co_await m->confirmArchiveFits(id, *target);

    // Reads the record given with the claim, so changes made while the file chooser was open are
    // in the archive.
    const auto write = [target = *target](const VMMachineClaim& claim, const VMMachineSpec& machine,
                                          const VMDiskWork& work) {
        DiskAndAPFSSnapshotEngine::exportBundleArchive(claim, machine, target, work);
    };
    co_await work().workOnFiles(id, Use::exporting, write,
                                vexoText("Exporting '" + name + "'…", "'" + name + "' dışa aktarılıyor…"));
    const QString file = QFileInfo(*target).fileName();
    co_return {vexoText("Exported portable archive: " + file, "Taşınabilir VM arşivi kaydedildi: " + file)};
}

// Replaces whatever ID the rule came with, so that toggling and removing can tell two otherwise
// equal rules apart. Like those two it changes just the record and asks no guard, so a running
// machine doesn't stand in the way.
void VMStudioViewModel::addPortForward(VMPortForwardRule rule, const QUuid& id) {
    rule.id = QUuid::createUuid();
    updateMachine(id, [&](VMMachineSpec& machine) { machine.portForwards.append(rule); });
}

// Flips what the record holds at that moment, so two calls cancel each other out. A rule that is
// gone by then is passed over.
void VMStudioViewModel::togglePortForward(const QUuid& ruleID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) {
        const auto rule = std::ranges::find(machine.portForwards, ruleID, &VMPortForwardRule::id);
        if (rule != machine.portForwards.end()) rule->enabled = !rule->enabled;
    });
}

// An ID that matches no rule removes nothing and raises no error.
void VMStudioViewModel::removePortForward(const QUuid& ruleID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.portForwards.removeIf([&](const VMPortForwardRule& rule) { return rule.id == ruleID; });
    });
}

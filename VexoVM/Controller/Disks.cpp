// What a machine is built from: its disks, archives of it, and its port forwards.
#include "Platform/Foundation/Files.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/Unrecorded.h"

using Use = VMMachineClaim::Use;

QCoro::Task<> VMStudioViewModel::expandPrimaryDisk(QUuid id, qint64 addGB) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    // At least 8 GB are added: 3 becomes 8, as do zero and negative values, while 20 stays 20. The
    // texts and the work both use this value.
    const qint64 increment = qMax<qint64>(addGB, 8);
    const QString name = machine->name, added = QString::number(increment);
    MutationGuard guard;
    guard.actionTitleEN = "Expand Virtual Disk";
    guard.actionTitleTR = "Sanal Diski Büyütmek";
    guard.detailEN = "'" + name + "' must be shut down before expanding its virtual disk by +" + added + " GB.";
    guard.detailTR = "Sanal diski +" + added + " GB büyütmeden önce '" + name + "' kapatılmalıdır.";
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;

    const auto expand = [increment](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        // The size starts from the machine handed to the work, which may have changed since the
        // method first read it: 64 GB and an increment of 8 give a new total of 72.
        const qint64 sizeGB = machine.diskSizeGB + increment;
        DiskAndAPFSSnapshotEngine::expandSparseRawDisk(claim, machine.diskImagePath(), sizeGB);
        return sizeGB;
    };
    const auto expanded = co_await m->workOnFiles(id, Use::growing, expand);
    if (!expanded) co_return;
    // Recorded after the file has grown, so the record doesn't promise more than there is.
    // setDiskSize also lifts the limit for automatic growth if that lies below the new size.
    updateMachine(id, [&](VMMachineSpec& machine) { m->setDiskSize(machine, expanded->result); });
    // Growing the file leaves the guest's partition as it was, so the machine is noted for its
    // next start. This comes before the save is checked, because the disk has grown even if the
    // list can't be written.
    pendingAutoGrowPartitionVMIDs.insert(id);
    const bool isStored = co_await m->isStored();
    if (!isStored) co_return;
    const QString size = QString::number(expanded->result);
    statusBanner = vexoText("Expanded '" + name + "' virtual disk to " + size +
                                " GB (APFS sparse — guest partition auto-grows on next boot).",
                            "'" + name + "' sanal diski " + size +
                                " GB'a büyütüldü (APFS seyrek — misafir bölümü bir sonraki açılışta otomatik büyür).");
}

QCoro::Task<> VMStudioViewModel::addSecondaryDisk(QUuid id, QString name, qint64 sizeGB) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    MutationGuard guard;
    guard.actionTitleEN = "Attach Secondary Disk";
    guard.actionTitleTR = "İkincil Disk Eklemek";
    guard.detailEN = "'" + machine->name + "' must be shut down before attaching a new VirtIO block disk.";
    guard.detailTR = "Yeni VirtIO veri diski eklemeden önce '" + machine->name + "' kapatılmalıdır.";
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;

    const auto create = [name, sizeGB](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        return DiskAndAPFSSnapshotEngine::createSecondaryDisk(claim, machine, name, sizeGB, false);
    };
    const auto created = co_await m->workOnFiles(id, Use::growing, create);
    if (!created) co_return;
    const VMExtraDisk& disk = created->result;
    // The file exists before the record names it, so an end in between leaves a file without a
    // record rather than a record without a file. Removal goes the other way round.
    updateMachine(id, [&](VMMachineSpec& machine) { machine.extraDisks.append(disk); });
    // Given to isStored, which takes the new file off the unrecorded ones once the write was
    // tried, so that a later sweep leaves the disk alone.
    const QStringList made{machine->extraDiskPath(disk)};
    const bool isStored = co_await m->isStored(made);
    if (!isStored) co_return;
    const QString size = QString::number(disk.sizeGB);
    statusBanner = vexoText("Attached secondary disk '" + disk.name + "' (" + size + " GB).",
                            "İkincil disk '" + disk.name + "' (" + size + " GB) eklendi.");
}

QCoro::Task<> VMStudioViewModel::removeSecondaryDisk(QUuid diskID, QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    const auto disk = std::ranges::find(machine->extraDisks, diskID, &VMExtraDisk::id);
    // An id this machine doesn't know ends quietly, for instance when the disk is already gone.
    if (disk == machine->extraDisks.end()) co_return;
    MutationGuard guard;
    guard.actionTitleEN = "Remove Secondary Disk";
    guard.actionTitleTR = "İkincil Diski Kaldırmak";
    guard.detailEN = "'" + machine->name + "' must be shut down before detaching secondary disk '" + disk->name + "'.";
    guard.detailTR = "'" + disk->name + "' ikincil diskini kaldırmadan önce '" + machine->name + "' kapatılmalıdır.";
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;

    // The disk is captured as a copy, not as the iterator. If extraDiskPath throws for a damaged
    // record, the list of files stays empty: the record can still be removed, and no file is
    // touched.
    const auto giveUp = [disk = *disk](const VMMachineClaim&, const VMMachineSpec& machine, const VMDiskWork&) {
        QStringList files;
        try {
            files.append(machine.extraDiskPath(disk));
        } catch (const Platform::Files::Error&) {
            // A damaged record names no file of this machine.
        }
        // Marked before the record goes: if the studio ends between the two steps, the files are
        // known as unrecorded and not merely forgotten.
        Unrecorded::mark(files);
        return files;
    };
    const auto given = co_await m->workOnFiles(id, Use::growing, giveUp);
    if (!given) co_return;
    // Matched by id once more, as the list may have changed during the waits and a position from
    // before could hit another disk.
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.extraDisks.removeIf([&](const VMExtraDisk& disk) { return disk.id == diskID; });
    });
    // discard lets the store write the shortened list before it runs this. The paths come from the
    // earlier step, since the record that named them is gone by now.
    const auto remove = [files = given->result] { Unrecorded::remove(files); };
    co_await m->discard(remove);
}

QCoro::Task<> VMStudioViewModel::exportPortableArchive(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    const QString name = machine->name;
    MutationGuard guard;
    guard.actionTitleEN = "Export Portable Archive";
    guard.actionTitleTR = "Arşiv Dışa Aktarmak";
    guard.detailEN = "'" + name + "' is currently running — stop the VM first before exporting a portable archive.";
    guard.detailTR = "'" + name + "' şu an çalışıyor — taşınabilir arşiv çıkarmadan önce VM'i kapatın.";
    guard.blockHibernated = false;
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;
    const bool isAuthorized =
        co_await authorizeLockedVMIfNeeded(id, QStringLiteral("Export"), QStringLiteral("Dışa Aktar"));
    if (!alive || !isAuthorized) co_return;
    // Asked after the guards, so nobody picks a place for an export that isn't allowed. Without a
    // choice the method ends and says nothing.
    Platform::SavePanel panel;
    panel.name = VMManagerService::sanitizeBundleSlug(name) + QStringLiteral(".vexovm.tar.gz");
    const std::optional<QString> target = co_await desktop.chooseTarget(panel);
    if (!alive || !target) co_return;

    const auto write = [target = *target](const VMMachineClaim& claim, const VMMachineSpec& machine,
                                          const VMDiskWork& work) {
        DiskAndAPFSSnapshotEngine::exportBundleArchive(claim, machine, target, work);
        // The archive itself is the outcome; the value merely lets the code below tell a finished
        // export from an empty result.
        return true;
    };
    const auto written = co_await m->workOnFiles(
        id, Use::exporting, write, vexoText("Exporting '" + name + "'…", "'" + name + "' dışa aktarılıyor…"));
    const QString file = QFileInfo(*target).fileName();
    // An export changes no record, so there is no save to wait for as with the disks above.
    if (written)
        statusBanner = vexoText("Exported portable archive: " + file, "Taşınabilir VM arşivi kaydedildi: " + file);
}

QCoro::Task<> VMStudioViewModel::buildAndAttachCloudInitISO(QUuid, VMCloudInitConfig) {
    return m->notAvailableYetTask(QStringLiteral("images that set up machines at their first start"),
                                  QStringLiteral("makineleri ilk açılışta kuran imajlar"));
}

QCoro::Task<> VMStudioViewModel::detachCloudInitISO(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    MutationGuard guard;
    guard.actionTitleEN = "Detach Provisioning Seed ISO";
    guard.actionTitleTR = "Kurulum Tohum ISO'sunu Ayırmak";
    guard.detailEN = "'" + machine->name + "' must be shut down before detaching its provisioning seed ISO.";
    guard.detailTR = "Kurulum tohum ISO'sunu ayırmadan önce '" + machine->name + "' kapatılmalıdır.";
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    // This is a change of the record alone: no disk work is started for it, and the token is asked
    // first because the guard may have waited long.
    if (alive && isAllowed)
        updateMachine(id, [](VMMachineSpec& machine) {
            machine.forgetUsedPassword();
            machine.cloudInitSeedISOPath = std::nullopt;
        });
}

void VMStudioViewModel::togglePortForward(const QUuid& ruleID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) {
        // Searched inside the update, because the change has to reach the machine being updated
        // and not a copy of it. An unknown id changes nothing.
        const auto rule = std::ranges::find(machine.portForwards, ruleID, &VMPortForwardRule::id);
        if (rule != machine.portForwards.end()) rule->enabled = !rule->enabled;
    });
}

void VMStudioViewModel::removePortForward(const QUuid& ruleID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) {
        // Unlike the disk methods, neither this nor the toggle above asks guardMutationAllowed
        // first. An id that isn't found removes nothing.
        machine.portForwards.removeIf([&](const VMPortForwardRule& rule) { return rule.id == ruleID; });
    });
}

// Machines are made, multiplied and deleted.
#include "VexoVM/Controller/Studio.h"

using Use = VMMachineClaim::Use;

// Both values are set before the flag, so whatever appears when the flag turns true already finds
// them. Passing nothing clears what an earlier call left.
void VMStudioViewModel::presentCreationWizard(const std::optional<VMTemplateItem>& item,
                                              const std::optional<QString>& isoPath) {
    creationTemplate = item;
    pendingISOPathForCreation = isoPath;
    isCreationSheetPresented = true;
}

QCoro::Task<std::optional<QUuid>> VMStudioViewModel::createMachine(VMManagerService::CreationRequest request,
                                                                   CreationOptions options) {
    // The view model can end while this coroutine waits. The token tells so afterwards, and after
    // each wait it is asked before a member is touched, in the catch block too.
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    // True for Linux in whatever boot mode, and for Windows with EFI; a Windows request without a
    // boot mode counts as EFI. Windows with another mode gives false, and creation then goes on
    // even with autoProvisionSeedISO set.
    const bool hasFirstBootImage =
        request.guestOS == VMGuestOS::linux ||
        (request.guestOS == VMGuestOS::windows && request.bootMode.value_or(VMBootMode::efi) == VMBootMode::efi);
    if (options.autoProvisionSeedISO && hasFirstBootImage) {
        m->notAvailableYet(QStringLiteral("images that set up machines at their first start"),
                           QStringLiteral("makineleri ilk açılışta kuran imajlar"));
        co_return std::nullopt;
    }
    try {
        co_await m->hostIsKnown();
        if (!alive) co_return std::nullopt;
        const VMMachineSpec machine = co_await Platform::inBackground(VMManagerService::createMachine, request,
                                                                      settings->vmStorageRootPath, *hostCapabilities);
        if (!alive) co_return std::nullopt;
        const bool isStored = co_await m->addMachine(machine);
        if (!alive) co_return std::nullopt;
        selectedSection = VMStudioSection::machines;
        const QString size = QString::number(machine.diskSizeGB);
        // When the list can't be saved, the success text stays away but the machine is kept: it is
        // still logged, provisioned and returned.
        if (isStored)
            statusBanner = vexoText("Created '" + machine.name + "' (" + size + " GB APFS sparse disk).",
                                    "'" + machine.name + "' oluşturuldu (" + size + " GB APFS seyrek disk).");
        logger.info(QStringLiteral("Created VM %1 [%2] at %3")
                        .arg(machine.name, Platform::rawValue(machine.guestOS), machine.bundlePath),
                    QStringLiteral("vm"));
        // Not waited for: the caller gets the id at once, while a disk import may take long.
        Platform::spawn(m->provision(machine.id, options));
        co_return machine.id;
    } catch (const std::exception& error) {
        if (!alive) co_return std::nullopt;
        errorBanner = Platform::errorText(error);
        logger.error(QStringLiteral("Create VM failed: ") + Platform::errorText(error), QStringLiteral("vm"));
        co_return std::nullopt;
    }
}

QCoro::Task<> VMStudioViewModel::Private::provision(QUuid id, CreationOptions options) {
    const auto alive = lifetime.token();
    // An empty path counts as none, and the machine can then start right away. With a path, a
    // failed import also prevents the start, as the disk wouldn't hold what the user meant to run.
    if (const QString source = options.importBootDiskPath.value_or(QString()); !source.isEmpty()) {
        const bool isImported = co_await importDisk(id, source);
        if (!alive || !isImported) co_return;
    }
    if (options.startImmediately) co_await studio.startMachine(id);
}

QCoro::Task<bool> VMStudioViewModel::Private::importDisk(QUuid id, QString source) {
    const auto alive = lifetime.token();
    const auto machine = studio.machine(id);
    if (!machine) co_return false;
    const QString file = QFileInfo(source).fileName(), name = machine->name;
    const QString progress = vexoText("Importing bootable disk '" + file + "' into '" + name + "'…",
                                      "'" + file + "' önyüklenebilir diski '" + name + "' içine aktarılıyor…");
    studio.statusBanner = progress;
    // Two kinds of "no" can come out of this work. A missing qemu-img becomes an empty result,
    // which leads to the alert below; other errors pass on as exceptions. So imported itself is
    // empty when the work didn't come about, and imported->result is empty when the tool is
    // lacking.
    const auto import = [source, qemuImg = studio.hostCapabilities->qemuImgPath](
                            const VMMachineClaim& claim, const VMMachineSpec& machine,
                            const VMDiskWork& work) -> std::optional<qint64> {
        try {
            return DiskAndAPFSSnapshotEngine::importPrimaryDiskImage(claim, source, machine.diskImagePath(),
                                                                     machine.diskSizeGB, qemuImg, work);
        } catch (const VMDiskError& error) {
            if (error.kind != VMDiskError::Kind::qemuImgNotInstalled) throw;
            return std::nullopt;
        }
    };
    const auto imported = co_await workOnFiles(id, Use::importing, import, progress);
    if (!imported) co_return false;
    if (!imported->result) {
        studio.statusBanner = std::nullopt;
        co_await presentMissingQEMUAlert(true, name);
        co_return false;
    }
    const qint64 sizeGB = *imported->result;
    // An image of 80 GB imported into a machine set to 64 GB makes diskSizeGB 80 and lifts
    // maxAutoExpandDiskGB to at least 80. The installer ISO is dropped, because the disk now
    // brings its own system.
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        setDiskSize(machine, sizeGB);
        machine.isoInstallerPath = std::nullopt;
    });
    studio.refreshDiskAndHibernationCache();
    // The this-> is needed: the variable being declared already hides the method of the same name.
    // The method puts up the error text itself, so a failure just ends here.
    const bool isStored = co_await this->isStored();
    if (!isStored) co_return false;
    const QString size = QString::number(sizeGB);
    studio.statusBanner =
        vexoText("Imported bootable disk '" + file + "' (" + size + " GB) into '" + name + "'.",
                 "'" + file + "' diski (" + size + " GB) '" + name + "' makinesine başarıyla aktarıldı.");
    co_return true;
}

QCoro::Task<> VMStudioViewModel::cloneMachine(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    const QString name = machine->name;
    MutationGuard guard;
    guard.actionTitleEN = "Clone VM";
    guard.actionTitleTR = "VM Klonlamak";
    guard.detailEN = "'" + name + "' is currently running — stop the VM first to create a consistent APFS clone.";
    guard.detailTR = "'" + name + "' şu an çalışıyor — tutarlı bir APFS klonu oluşturmak için önce VM'i kapatın.";
    guard.blockHibernated = false;
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;
    const bool isAuthorized = co_await authorizeLockedVMIfNeeded(id, QStringLiteral("Clone"), QStringLiteral("Klonla"));
    if (!alive || !isAuthorized) co_return;

    // Works on the claim and the machine it is handed, not on the machine read before the waits.
    // The name does come from there, so "Dev" is cloned as "Dev Clone".
    const auto copy = [name, root = settings->vmStorageRootPath](const VMMachineClaim& claim,
                                                                 const VMMachineSpec& machine, const VMDiskWork& work) {
        return VMManagerService::cloneMachine(claim, machine, name + QStringLiteral(" Clone"), root, work);
    };
    const auto clone = co_await m->workOnFiles(id, Use::cloning, copy,
                                               vexoText("Cloning '" + name + "'…", "'" + name + "' klonlanıyor…"));
    if (!clone) co_return;
    const bool isStored = co_await m->addMachine(clone->result);
    if (!isStored) co_return;
    statusBanner = vexoText("Instant APFS clone '" + clone->result.name + "' ready.",
                            "Anlık APFS klonu '" + clone->result.name + "' hazır.");
}

QCoro::Task<> VMStudioViewModel::deleteMachine(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    const QString name = machine->name;
    MutationGuard guard;
    guard.actionTitleEN = "Delete VM";
    guard.actionTitleTR = "VM Silmek";
    guard.detailEN = "'" + name + "' is currently running — stop the VM first before deleting its bundle.";
    guard.detailTR = "'" + name + "' şu an çalışıyor — silmeden önce VM'i kapatın.";
    guard.blockHibernated = false;
    const bool isAllowed = co_await guardMutationAllowed(id, guard);
    if (!alive || !isAllowed) co_return;
    const bool isAuthorized = co_await authorizeLockedVMIfNeeded(id, QStringLiteral("Delete"), QStringLiteral("Sil"));
    if (!alive || !isAuthorized) co_return;

    // The bundle is marked while its record still exists. If the studio ends before the files are
    // gone, they are at least known as unrecorded and not left without a trace.
    const auto giveUp = [](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork&) {
        VMManagerService::markUnrecorded(claim, machine);
        return true;
    };
    const auto given = co_await m->workOnFiles(id, Use::deleting, giveUp);
    if (!given) co_return;
    machines.change([&](QList<VMMachineSpec>& list) {
        list.removeIf([&](const VMMachineSpec& machine) { return machine.id == id; });
    });
    runtimeStatuses.remove(id);
    serialBuffers.remove(id);
    // Deleting the selected A from A and B selects B; deleting the last machine leaves nothing
    // selected. If another machine was selected, it stays so.
    if (*selectedMachineID == id)
        selectedMachineID = machines->isEmpty() ? std::nullopt : std::optional(machines->first().id);
    // Comes before discard, which waits for the store to be written and removes the files after
    // that. The other way round, an end in between would leave a record without files.
    persist();
    publishTelemetry();
    // The machine is copied because the list no longer has it, and the claim goes along into the
    // removal.
    const auto remove = [claim = given->claim, machine = *machine] {
        VMManagerService::deleteMachineBundle(claim, machine);
    };
    const bool isDeleted = co_await m->discard(remove);
    if (isDeleted) statusBanner = vexoText("Deleted VM '" + name + "'.", "'" + name + "' silindi.");
}

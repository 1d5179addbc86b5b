// Installer media, kernels and shared folders.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Images/BootLoaders.h"
#include <QFileInfo>

// Where nothing is installed yet, the disc decides the firmware, as it does for a new machine.
static BootLoaders loadersThatDecide(const QString& disc, const QString& disk) {
    return DiskAndAPFSSnapshotEngine::isBlank(disk) ? BootLoaders::of(disc, {}) : BootLoaders();
}

Operation VMStudioViewModel::pickISOForMachine(QUuid id) {
    const VMMachineSpec current = requireMachine(id);
    const MutationGuard guard{
        .title = vexoText("Stop '{0}' to Attach Boot ISO", "Boot ISO Bağlamak İçin '{0}' Kapatılmalı", {current.name}),
        .detail = vexoText("'{0}' must be shut down before changing its boot ISO media.",
                           "Boot ISO medyasını değiştirmeden önce '{0}' kapatılmalıdır.", {current.name})};
    co_await ensureStopped(id, guard);
    const QString path = co_await work().chooseFile({.extensions = {"iso", "img", "dmg"}});
    const auto loaders = co_await Platform::inBackground(loadersThatDecide, path, current.diskImagePath());
    co_await guardMutationAllowed(id, guard);
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.giveUpPendingImage();
        machine.isoInstallerPath = path;
        loaders.suit(machine);
    });
    refreshDiskAndHibernationCache();
    const QString name = QFileInfo(path).fileName();
    co_return {vexoText("Mounted ISO: {0}", "ISO bağlandı: {0}", {name})};
}

Operation VMStudioViewModel::ejectISO(QUuid id) {
    const VMMachineSpec current = requireMachine(id);
    MutationGuard guard{
        .title = vexoText("Stop '{0}' to Eject Boot ISO", "Boot ISO Çıkarmak İçin '{0}' Kapatılmalı", {current.name}),
        .detail = vexoText("'{0}' must be shut down before ejecting its boot ISO media.",
                           "Boot ISO medyasını çıkarmadan önce '{0}' kapatılmalıdır.", {current.name})};
    co_await guardMutationAllowed(id, guard);
    updateMachine(id, [](VMMachineSpec& machine) {
        machine.giveUpPendingImage();
        if (machine.pendingSetup) machine.pendingSetup->boot = false; // there may be nothing to boot from
        machine.isoInstallerPath.reset();
    });
    co_return {};
}

Operation VMStudioViewModel::pickLinuxKernelFile(QUuid id, bool isInitrd) {
    const QString path = co_await work().chooseFile({});
    updateMachine(
        id, [&](VMMachineSpec& machine) { (isInitrd ? machine.linuxInitrdPath : machine.linuxKernelPath) = path; });
    co_return {};
}

static void shareOnce(VMStudioViewModel& studio, const QUuid& id, const QString& path) {
    for (const VMMachineSpec machine = studio.requireMachine(id); const auto& folder : machine.sharedFolders)
        if (folder.hostPath == path) throw Declined();
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        machine.sharedFolders.append({.id = QUuid::createUuid(), .hostPath = path});
    });
}

Operation VMStudioViewModel::addSharedFolder(QUuid id) {
    const QString path = co_await work().chooseFile({.files = false, .folders = true});
    shareOnce(*this, id, path);
    co_return {};
}

Operation VMStudioViewModel::shareUSBVolumeLive(HostUSBDeviceInfo device, QUuid id) {
    if (!device.mountedVolumePath) throw Declined();
    const QString drive = device.name, name = requireMachine(id).name;
    const VMMachineSpec before = requireMachine(id);
    const QString shown = before.sharedFolders.value(0).hostPath;
    if (before.seesFolderAsDisk() && !shown.isEmpty() && shown != *device.mountedVolumePath)
        throw Platform::Error(vexoText(
            "'{0}' sees only its first shared folder. Stop sharing {1} to share '{2}'.",
            "'{0}' yalnızca ilk paylaşılan klasörünü görür. '{2}' sürücüsünü paylaşmak için {1} paylaşımını kaldırın.",
            {name, shown, drive}));
    shareOnce(*this, id, *device.mountedVolumePath);
    const VMMachineSpec machine = requireMachine(id);
    const bool isTakenLive = engine(id).isRunning(id) && engine(id).abilities().liveShares;
    if (isTakenLive) {
        if (const auto refused = co_await Platform::Failure::of(engine(id).hotSyncSharedFolders(machine))) {
            removeSharedFolder(machine.sharedFolders.last().id, id);
            refused.rethrow();
        }
    }
    if (!isTakenLive)
        co_return {vexoText("USB drive '{0}' is shared with '{1}' from its next start on.",
                            "'{0}' USB sürücüsü bir sonraki açılışından itibaren '{1}' ile paylaşılır.",
                            {drive, name})};
    co_return {vexoText("Mounted USB drive '{0}' live into '{1}' via VexoShare VirtioFS!",
                        "'{0}' USB sürücüsü '{1}' içine VexoShare VirtioFS ile canlı bağlandı!", {drive, name})};
}

void VMStudioViewModel::removeSharedFolder(const QUuid& folderID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) { stopSharing(machine.sharedFolders, folderID); });
}

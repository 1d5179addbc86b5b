// Installer media, kernels and shared folders.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include "VexoVMCore/Images/BootLoaders.h"
#include <QFileInfo>

// Where nothing is installed yet, the disc decides the firmware, as it does for a new machine.
static BootLoaders loadersThatDecide(const QString& disc, const QString& disk) {
    return DiskAndAPFSSnapshotEngine::actualAllocatedBytes(disk) == 0 ? BootLoaders::of(disc, {}) : BootLoaders();
}

Operation VMStudioViewModel::pickISOForMachine(QUuid id) {
    const VMMachineSpec current = requireMachine(id);
    const MutationGuard guard{
        .actionTitleEN = "Attach Boot ISO",
        .actionTitleTR = "Boot ISO Bağlamak",
        .detailEN = QStringLiteral("'%1' must be shut down before changing its boot ISO media.").arg(current.name),
        .detailTR = QStringLiteral("Boot ISO medyasını değiştirmeden önce '%1' kapatılmalıdır.").arg(current.name)};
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
    co_return {vexoText("Mounted ISO: " + name, "ISO bağlandı: " + name)};
}

Operation VMStudioViewModel::ejectISO(QUuid id) {
    const VMMachineSpec current = requireMachine(id);
    MutationGuard guard{
        .actionTitleEN = "Eject Boot ISO",
        .actionTitleTR = "Boot ISO Çıkarmak",
        .detailEN = QStringLiteral("'%1' must be shut down before ejecting its boot ISO media.").arg(current.name),
        .detailTR = QStringLiteral("Boot ISO medyasını çıkarmadan önce '%1' kapatılmalıdır.").arg(current.name)};
    co_await guardMutationAllowed(id, guard);
    updateMachine(id, [](VMMachineSpec& machine) {
        machine.giveUpPendingImage();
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
        throw Platform::Error(vexoText("'" + name + "' sees only its first shared folder. Stop sharing " + shown +
                                           " to share '" + drive + "'.",
                                       "'" + name + "' yalnızca ilk paylaşılan klasörünü görür. '" + drive +
                                           "' sürücüsünü paylaşmak için " + shown + " paylaşımını kaldırın."));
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
        co_return {
            vexoText("USB drive '" + drive + "' is shared with '" + name + "' from its next start on.",
                     "'" + drive + "' USB sürücüsü bir sonraki açılışından itibaren '" + name + "' ile paylaşılır.")};
    co_return {vexoText("Mounted USB drive '" + drive + "' live into '" + name + "' via VexoShare VirtioFS!",
                        "'" + drive + "' USB sürücüsü '" + name + "' içine VexoShare VirtioFS ile canlı bağlandı!")};
}

void VMStudioViewModel::removeSharedFolder(const QUuid& folderID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.sharedFolders.removeIf([&](const VMSharedFolder& folder) { return folder.id == folderID; });
    });
}

// Installer media, kernels and shared folders.
#include "VexoVM/Controller/Studio.h"
#include <QFileInfo>

// Stores only the path of the chosen file. The machine's name goes into the guard's texts before
// the panel opens, so the same guard can be used again once it has closed.
QCoro::Task<> VMStudioViewModel::pickISOForMachine(QUuid id) {
    const auto current = machine(id);
    if (!current) co_return;
    MutationGuard guard{
        .actionTitleEN = QStringLiteral("Attach Boot ISO"),
        .actionTitleTR = QStringLiteral("Boot ISO Bağlamak"),
        .detailEN = QStringLiteral("'%1' must be shut down before changing its boot ISO media.").arg(current->name),
        .detailTR = QStringLiteral("Boot ISO medyasını değiştirmeden önce '%1' kapatılmalıdır.").arg(current->name)};
    // Asked before the panel opens, so that nobody picks a file for a machine that can't take it.
    if (!co_await guardMutationAllowed(id, guard)) co_return;
    Platform::OpenPanel panel{.extensions = {QStringLiteral("iso"), QStringLiteral("img"), QStringLiteral("dmg")}};
    const QStringList chosen = co_await desktop.chooseFiles(panel);
    if (chosen.isEmpty()) co_return;
    // It may have been started while the panel was open.
    if (facts(status(id).state).isActive) {
        co_await guardMutationAllowed(id, guard); // says so
        co_return;
    }
    updateMachine(id, [&](VMMachineSpec& machine) { machine.isoInstallerPath = chosen.first(); });
    const QString name = QFileInfo(chosen.first()).fileName();
    statusBanner = vexoText("Mounted ISO: " + name, "ISO bağlandı: " + name);
}

// No panel stands between the guard's answer and the change, so the state isn't looked at a second
// time, as pickISOForMachine has to do.
QCoro::Task<> VMStudioViewModel::ejectISO(QUuid id) {
    const auto current = machine(id);
    if (!current) co_return;
    MutationGuard guard{
        .actionTitleEN = QStringLiteral("Eject Boot ISO"),
        .actionTitleTR = QStringLiteral("Boot ISO Çıkarmak"),
        .detailEN = QStringLiteral("'%1' must be shut down before ejecting its boot ISO media.").arg(current->name),
        .detailTR = QStringLiteral("Boot ISO medyasını çıkarmadan önce '%1' kapatılmalıdır.").arg(current->name)};
    if (!co_await guardMutationAllowed(id, guard)) co_return;
    updateMachine(id, [](VMMachineSpec& machine) { machine.isoInstallerPath.reset(); });
}

// One picker serves both paths. It sets no filter on extensions, as Linux kernels often have none,
// vmlinuz for instance.
QCoro::Task<> VMStudioViewModel::pickLinuxKernelFile(QUuid id, bool isInitrd) {
    Platform::OpenPanel panel;
    const QStringList chosen = co_await desktop.chooseFiles(panel);
    if (chosen.isEmpty()) co_return;
    // The conditional yields the member itself, not a copy, so the assignment lands in the field
    // that isInitrd picked.
    updateMachine(id, [&](VMMachineSpec& machine) {
        (isInitrd ? machine.linuxInitrdPath : machine.linuxKernelPath) = chosen.first();
    });
}

QCoro::Task<> VMStudioViewModel::addSharedFolder(QUuid id) {
    Platform::OpenPanel panel{.files = false, .folders = true};
    const QStringList chosen = co_await desktop.chooseFiles(panel);
    // Looked up after the panel has closed, so that the test for duplicates sees the folders as
    // they are now and a machine removed meanwhile ends the request.
    const auto current = machine(id);
    if (chosen.isEmpty() || !current) co_return;
    const QString& path = chosen.first();
    for (const auto& folder : current->sharedFolders)
        if (folder.hostPath == path) co_return;
    updateMachine(id, [&](VMMachineSpec& machine) {
        // The new id is what removeSharedFolder later finds the folder by.
        machine.sharedFolders.append(
            {.id = QUuid::createUuid(), .hostPath = path, .mountTag = QStringLiteral("VexoShare")});
    });
}

// The folder comes first and the machine second. Both are QUuid, so the compiler doesn't notice a
// swap. An unknown folderID leaves the list as it was.
void VMStudioViewModel::removeSharedFolder(const QUuid& folderID, const QUuid& id) {
    updateMachine(id, [&](VMMachineSpec& machine) {
        machine.sharedFolders.removeIf([&](const VMSharedFolder& folder) { return folder.id == folderID; });
    });
}

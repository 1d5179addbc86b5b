// Machines that come from files.
#include "VexoVM/Controller/Studio.h"

Operation VMStudioViewModel::pickAndImportPortableArchive() {
    const QString path = co_await work().chooseFile(
        {.title = vexoText("Import Portable Archive…", "Taşınabilir Arşivi İçe Aktar…"), .extensions = {"gz", "tgz"}});
    co_return co_await importPortableArchive(path);
}

Operation VMStudioViewModel::importPortableArchive(QString path, bool byLink) {
    const auto unpack = [=](const QString& root, const VMDiskWork& work) {
        VMMachineSpec machine = DiskAndAPFSSnapshotEngine::importBundleArchive(path, root, work);
        machine.cameByLink = byLink;
        return machine;
    };
    const QString file = QFileInfo(path).fileName();
    const VMMachineSpec machine =
        co_await work().importMachine(unpack, vexoText("Importing '" + file + "'…", "'" + file + "' içe aktarılıyor…"));
    co_return {vexoText("Imported portable VM '" + machine.name + "' with fresh MAC & UUID!",
                        "Taşınabilir VM '" + machine.name + "' yeni MAC ve UUID ile içe aktarıldı!") +
                   forwardsRemark(machine.portForwards),
               machine.id};
}

// Machines in portable files.
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/NewFile.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/ArchiveRemarks.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/NameSlug.h"
#include "VexoVMCore/Disks/RecordedFiles.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "VexoVMCore/Images/BootLoaders.h"

Operation VMStudioDisks::pickAndImportPortableArchive() {
    // The panel and a path given directly meet in importPortableArchive, so both get the same
    // texts and remarks; byLink is left at its default here.
    const QString path = co_await studio.work().chooseFile(
        {.title = vexoText("Import Portable Archive…", "Taşınabilir Arşivi İçe Aktar…"), .extensions = {"gz", "tgz"}});
    co_return co_await importPortableArchive(path);
}

Operation VMStudioDisks::importPortableArchive(QString path, bool byLink) {
    // Unpacking is handed over as a function, because the root folder and the disk work become
    // known later, when importMachine runs it.
    const auto unpack = [=](const QString& root, const VMDiskWork& work) {
        return DiskAndAPFSSnapshotEngine::importBundleArchive(path, root, work);
    };
    const QString file = QFileInfo(path).fileName();
    const auto imported =
        co_await takeIn(unpack, byLink, vexoText("Importing '{0}'…", "'{0}' içe aktarılıyor…", {file}));
    co_return {vexoText("Imported portable VM '{0}' with fresh MAC & UUID!",
                        "Taşınabilir VM '{0}' yeni MAC ve UUID ile içe aktarıldı!", {imported.machine.name}) +
                   importRemark(imported),
               imported.machine.id};
}

QCoro::Task<VMBundleArchive::Imported> VMStudioDisks::takeIn(Unpacking unpack, bool byLink, QString progressText) {
    // Shared, because make hands back the machine alone, while the remarks have to reach the
    // caller as well. Copies of make write into this same object.
    const auto imported = std::make_shared<VMBundleArchive::Imported>();
    const auto make = [=](const QString& root, const VMDiskWork& work) {
        *imported = unpack(root, work);
        VMMachineSpec& machine = imported->machine;
        // Set before make returns, so importMachine gets the machine with its origin already
        // noted.
        machine.cameByLink = byLink;
        // Follows unpack because it looks at the unpacked disk: a guessed machine is adapted to
        // the boot loader found there. One that isn't guessed keeps what it came with.
        if (imported->isGuessed) BootLoaders::of(machine.diskImagePath(), {}).suit(machine);
        return machine;
    };
    // The machine that comes back replaces the one make produced, so the caller reports the name
    // and id that importMachine returned.
    imported->machine = co_await studio.work().importMachine(make, progressText);
    co_return *imported;
}

// Compressed, it may fit all the same: the person decides.
QCoro::Task<> VMStudioDisks::confirmArchiveFits(QUuid id, QString target) {
    const auto measure = [machine = studio.requireMachine(id), target] {
        return DiskAndAPFSSnapshotEngine::mayOutgrowDrive(machine, target);
    };
    const auto size = co_await Platform::inBackground(measure);
    // No size means there is nothing to warn of, and nobody is asked. Otherwise it is the size
    // before compression: 6 GB may still shrink below the 4 GB that FAT allows for a file, or may
    // not.
    if (!size) co_return;
    const QString packed = VexoByteFormatter::format(*size);
    co_await studio.confirmLoss(
        vexoText("The archive may not fit on this drive", "Arşiv bu sürücüye sığmayabilir"),
        vexoText("The drive is formatted with FAT and takes no file over 4 GB. The archive packs {0}, and the export "
                 "fails if more than 4 GB are left of that. Choose another drive, or format this one with exFAT, which "
                 "erases everything on it.",
                 "Sürücü FAT ile biçimlendirilmiş ve 4 GB'tan büyük dosya kabul etmiyor. Arşiv {0} veriyi sıkıştırır; "
                 "geriye 4 GB'tan fazlası kalırsa dışa aktarma başarısız olur. Başka bir sürücü seçin ya da bunu exFAT "
                 "ile biçimlendirin; bu, üzerindeki her şeyi siler.",
                 {packed}),
        vexoText("Export Anyway", "Yine de Dışa Aktar"), {.machine = id});
}

Operation VMStudioDisks::exportPortableArchive(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const QString name = machine.name;
    studio.requireSetUp(id);
    // One call covers a running and a locked machine; the title for the locked case goes along. A
    // hibernated one may be exported, which is why memoryRemark can have something to tell.
    co_await studio.guardMutationAllowed(
        id, {.title = vexoText("Stop '{0}' to Export Portable Archive", "Arşiv Dışa Aktarmak İçin '{0}' Kapatılmalı",
                               {name}),
             .detail = vexoText("'{0}' is currently running — stop the VM first before exporting a portable archive.",
                                "'{0}' şu an çalışıyor — taşınabilir arşiv çıkarmadan önce VM'i kapatın.", {name}),
             .blockHibernated = false,
             .lockedTitle = vexoText("Export locked VM '{0}'", "Kilitli '{0}' makinesi için: Dışa Aktar", {name})});
    const QString target = co_await studio.work().chooseTarget(
        {.name = Platform::fittingName(nameSlug(name), ".vexovm.tar.gz"), .extensions = {"tar.gz", "tgz"}}, id);
    // Needs the chosen target, since the limit belongs to its drive, and comes before the long
    // work, while another place can still be picked.
    co_await confirmArchiveFits(id, target);

    // Whoever deletes a snapshot meanwhile gets its room back afterwards.
    const auto reading = studio.work().reading(recordedFiles(studio.requireMachine(id)));
    // The remark travels out as the result of the work and ends up behind the file name; it is
    // empty for a machine without saved memory.
    const auto write = [target](const VMMachineClaim& claim, const VMMachineSpec& machine, const VMDiskWork& work) {
        const QString remark = memoryRemark(machine); // before the work, which is done even if this can't be told then
        DiskAndAPFSSnapshotEngine::exportBundleArchive(claim, machine, target, work);
        return remark;
    };
    // The reading taken above lives until the method returns, so it spans the whole export.
    const auto written = co_await studio.work().workOnFiles(
        id, VMMachineClaim::Use::exporting, write, vexoText("Exporting '{0}'…", "'{0}' dışa aktarılıyor…", {name}));
    const QString file = QFileInfo(target).fileName();
    co_return {vexoText("Exported portable archive: {0}", "Taşınabilir VM arşivi kaydedildi: {0}", {file}) +
               written.result};
}

// Machines in password-protected files.
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/NewFile.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/ArchiveRemarks.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Shared/Patience.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/RecordedFiles.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"

// Returns what the person typed; asks for it twice where a slip would lock them out for good.
static QCoro::Task<QString> promptVaultPassword(VMStudioViewModel& studio, QuestionAbout about, bool confirm,
                                                QString title, QString subtitle) {
    // The same alert serves both directions. For an export it has the field for repeating the
    // password, for an import only the one field.
    Platform::Alert alert{.message = title, .information = subtitle};
    alert.buttons = {{.title = confirm ? vexoText("Encrypt & Export", "Şifrele & Dışa Aktar")
                                       : vexoText("Decrypt & Import", "Çöz & İçe Aktar"),
                      .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    alert.field = Platform::Alert::Field{.placeholder = vexoText("Vault password…", "Kasa parolası…"), .masked = true};
    if (confirm) alert.field->confirmation = vexoText("Confirm password…", "Parolayı doğrula…");
    const Platform::AlertAnswer answer = co_await askWhoClicked(studio, alert, about);
    // The number is the position in the list of buttons above: 0 encrypts or decrypts, 1 cancels.
    // Changing their order would change what this test means.
    if (answer.button != 0) throw Declined();
    if (answer.text.isEmpty())
        throw Platform::Error(vexoText("Vault password cannot be empty.", "Kasa parolası boş olamaz."));
    if (confirm && answer.confirmation != answer.text)
        throw Platform::Error(
            vexoText("Passwords did not match — please try again.", "Parolalar eşleşmedi — lütfen tekrar deneyin."));
    // Returned exactly as typed. Spaces at the ends aren't trimmed and belong to the password, for
    // the export as for the import.
    co_return answer.text;
}

// Puts all questions before the long work: size, password, target, and whether the target's drive
// can take the file. Declining any of them ends the operation before anything is encrypted. Saved
// memory doesn't block an export, unlike the changes to disks; the remark added to the final
// message comes from memoryRemark.
Operation VMStudioDisks::exportEncryptedVaultArchive(QUuid id) {
    const QString name = studio.requireMachine(id).name;
    studio.requireSetUp(id);
    co_await studio.guardMutationAllowed(
        id, {.title = vexoText("Stop '{0}' to Export Encrypted Vault",
                               "Şifreli Kasa Dışa Aktarmak İçin '{0}' Kapatılmalı", {name}),
             .detail = vexoText(
                 "'{0}' is currently running — stop the VM first before exporting an encrypted AES-256-GCM vault.",
                 "'{0}' şu an çalışıyor — şifreli AES-256-GCM yedeği almadan önce VM'i kapatın.", {name}),
             .blockHibernated = false,
             .lockedTitle = vexoText("Export locked VM '{0}'", "Kilitli '{0}' makinesi için: Dışa Aktar", {name})});
    // Takes a copy of the machine, because its files are measured in the background.
    const auto pack = [machine = studio.requireMachine(id)] { return VMBundleArchive::size(machine); };
    // The size is that of the data before compression, so reaching the limit doesn't prove that
    // the vault will be too large. That is why this is a question and not a refusal. A size
    // exactly at the limit already asks.
    if (const qint64 size = co_await Platform::inBackground(pack); size >= VMSecurityVaultEngine::largestVault)
        co_await studio.confirmLoss(
            vexoText("The machine may not fit in a vault", "Makine bir kasaya sığmayabilir"),
            VMSecurityVaultEngine::tooLargeForVault() + u' ' +
                vexoText("'{0}' has {1} to compress, snapshots included: delete those that you don't need. A portable "
                         "archive takes any size, but isn't encrypted.",
                         "'{0}' snapshot'larıyla birlikte {1} sıkıştırılacak veri içeriyor: gereksiz olanları silin. "
                         "Taşınabilir arşiv her boyutu alır ama şifreli değildir.",
                         {name, VexoByteFormatter::format(size)}),
            vexoText("Export Anyway", "Yine de Dışa Aktar"), {.machine = id});
    const QString password = co_await promptVaultPassword(
        studio, {.machine = id}, true, vexoText("Encrypt VM Backup (AES-256-GCM)", "VM Yedeğini Şifrele (AES-256-GCM)"),
        vexoText("Choose a strong password for '{0}.vexovm.enc'. Protected with PBKDF2-HMAC-SHA256 (200k rounds) + "
                 "AES-256-GCM.",
                 "'{0}.vexovm.enc' için güçlü bir parola belirleyin. PBKDF2-HMAC-SHA256 (200 bin tur) + AES-256-GCM "
                 "ile korunur.",
                 {name}));
    // Spaces and slashes become hyphens, so that the name can't be taken for a path: "My VM/2"
    // turns into "My-VM-2". The ending is handed over separately, for fittingName to join to it.
    const QString proposed =
        Platform::fittingName(QString(name).replace(u' ', u'-').replace(u'/', u'-'), ".vexovm.enc");
    const QString target = co_await studio.work().chooseTarget({.name = proposed, .extensions = {"enc"}}, id);
    // Has to follow the choice of the target, since it depends on the drive the file goes to.
    co_await confirmArchiveFits(id, target);

    // Whoever deletes a snapshot meanwhile gets its room back afterwards.
    const auto reading = studio.work().reading(recordedFiles(studio.requireMachine(id)));
    // Holds copies of the target and the password, while the machine is the one that workOnFiles
    // hands in under the claim, not the one measured earlier.
    const auto encrypt = [target, password](const VMMachineClaim& claim, const VMMachineSpec& machine,
                                            const VMDiskWork& work) {
        const QString remark = memoryRemark(machine); // before the work, which is done even if this can't be told then
        VMSecurityVaultEngine::exportEncryptedBundle(claim, machine, target, password, work);
        return remark;
    };
    // The result of the work is the remark alone. It is added to the message below, and the vault
    // itself is known by its target.
    const auto written = co_await studio.work().workOnFiles(
        id, VMMachineClaim::Use::exporting, encrypt,
        vexoText("Encrypting '{0}' with AES-256-GCM…", "'{0}' AES-256-GCM ile şifreleniyor…", {name}));
    const QString file = QFileInfo(target).fileName();
    co_return {vexoText("Exported encrypted VM vault: {0}", "Şifreli VM kasası kaydedildi: {0}", {file}) +
               written.result};
}

// Leaves the other arguments at their defaults: a file picked here didn't come by a link, and a
// person at the computer is asking.
Operation VMStudioDisks::pickAndImportEncryptedVaultArchive() {
    const QString path = co_await studio.work().chooseFile(
        {.title = vexoText("Import Encrypted Vault (.enc)", "Şifreli Kasa İçe Aktar (.enc)"), .extensions = {"enc"}});
    co_return co_await importEncryptedVaultArchive(path);
}

// Gets the password first, so nothing is unpacked for someone who cancels or leaves it empty. The
// refusal text is for those who ask from where a password can't be typed.
Operation VMStudioDisks::importEncryptedVaultArchive(QString path, bool byLink, Asker by) {
    const QString file = QFileInfo(path).fileName();
    const QString password = co_await promptVaultPassword(
        studio,
        {.by = by,
         .refusal = vexoText("'{0}' has a password — open it on the computer, where you can type that.",
                             "'{0}' parolalı — parolayı yazabileceğiniz bilgisayarda açın.", {file})},
        false, vexoText("Decrypt VM Vault (.vexovm.enc)", "Şifreli VM Kasasını Aç (.vexovm.enc)"),
        vexoText("Enter the AES-256-GCM password for '{0}'.", "'{0}' için AES-256-GCM şifresini girin.", {file}));
    // Copies the path and the password into the lambda. It only unpacks into the root it is given:
    // where that lies, and taking the machine in, is up to takeIn.
    const auto decrypt = [=](const QString& root, const VMDiskWork& work) {
        return VMSecurityVaultEngine::importEncryptedBundle(path, root, password, work);
    };
    // Whether the file came by a link is passed on here, as the unpacking itself makes no
    // difference between the two.
    const auto imported = co_await takeIn(
        decrypt, byLink, vexoText("Decrypting & importing '{0}'…", "'{0}' şifresi çözülüp içe aktarılıyor…", {file}));
    // The name comes from the imported machine and not from the file, which may have been renamed.
    // Its id is returned too, so the caller can find the new machine.
    co_return {vexoText("Decrypted & imported VM '{0}' cleanly!", "'{0}' şifresi çözülerek güvenle içe aktarıldı!",
                        {imported.machine.name}) +
                   importRemark(imported),
               imported.machine.id};
}

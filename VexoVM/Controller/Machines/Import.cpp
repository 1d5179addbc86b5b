// Machines that come from files.
#include "VexoVM/Controller/Studio.h"

Operation VMStudioViewModel::importPortableArchive(QString path) {
    const VMMachineSpec machine = co_await work().importMachine([path](const QString& root, const VMDiskWork& work) {
        return DiskAndAPFSSnapshotEngine::importBundleArchive(path, root, work);
    });
    co_return {vexoText("Imported portable VM '" + machine.name + "' with fresh MAC & UUID!",
                        "Taşınabilir VM '" + machine.name + "' yeni MAC ve UUID ile içe aktarıldı!"),
               machine.id};
}

Operation VMStudioViewModel::importEncryptedVaultArchive(QString path) {
    const QString file = QFileInfo(path).fileName();
    Platform::Alert alert;
    alert.message = vexoText("Decrypt VM Vault (.vexovm.enc)", "Şifreli VM Kasasını Aç (.vexovm.enc)");
    alert.information = vexoText("Enter the AES-256-GCM password for '" + file + "'.",
                                 "'" + file + "' için AES-256-GCM şifresini girin.");
    alert.buttons = {{.title = vexoText("Decrypt & Import", "Çöz & İçe Aktar"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    alert.field = Platform::Alert::Field{.placeholder = vexoText("Vault password…", "Kasa parolası…"), .masked = true};
    desktop.activate();
    const Platform::AlertAnswer answer = co_await desktop.ask(alert);
    if (answer.button != 0) throw Declined();
    if (answer.text.isEmpty())
        throw Platform::Error(vexoText("Vault password cannot be empty.", "Kasa parolası boş olamaz."));

    const auto decrypt = [path, password = answer.text](const QString& root, const VMDiskWork& work) {
        return VMSecurityVaultEngine::importEncryptedBundle(path, root, password, work);
    };
    const VMMachineSpec machine = co_await work().importMachine(
        decrypt, vexoText("Decrypting & importing '" + file + "'…", "'" + file + "' şifresi çözülüp içe aktarılıyor…"));
    co_return {vexoText("Decrypted & imported VM '" + machine.name + "' cleanly!",
                        "'" + machine.name + "' şifresi çözülerek güvenle içe aktarıldı!"),
               machine.id};
}

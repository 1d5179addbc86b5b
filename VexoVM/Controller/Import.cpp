// Machines that come from files.
#include "VexoVM/Controller/Studio.h"

QCoro::Task<bool> VMStudioViewModel::Private::addMachine(VMMachineSpec machine) {
    studio.machines = QList{machine} + *studio.machines;
    studio.selectedMachineID = machine.id;
    studio.persist();
    studio.refreshDiskAndHibernationCache();
    studio.publishTelemetry();
    const QStringList made{machine.bundlePath};
    co_return co_await isStored(made);
}

QCoro::Task<> VMStudioViewModel::importPortableArchive(QString path) {
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    const auto busy = m->beBusy();
    const auto work = [path, root = settings->vmStorageRootPath, stop = m->quitting.get_token()] {
        return DiskAndAPFSSnapshotEngine::importBundleArchive(path, root, {.stop = stop});
    };
    try {
        const VMMachineSpec machine = co_await Platform::inBackground(work);
        if (!alive) co_return;
        const bool isStored = co_await m->addMachine(machine);
        if (!isStored) co_return;
        selectedSection = VMStudioSection::machines;
        statusBanner = vexoText("Imported portable VM '" + machine.name + "' with fresh MAC & UUID!",
                                "Taşınabilir VM '" + machine.name + "' yeni MAC ve UUID ile içe aktarıldı!");
    } catch (const std::exception& error) {
        if (alive) errorBanner = Platform::errorText(error);
    }
}

QCoro::Task<> VMStudioViewModel::importEncryptedVaultArchive(QString path) {
    const auto alive = m->lifetime.token();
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
    if (!alive || answer.button != 0) co_return;
    if (answer.text.isEmpty()) {
        errorBanner = vexoText("Vault password cannot be empty.", "Kasa parolası boş olamaz.");
        co_return;
    }

    const auto busy = m->beBusy();
    statusBanner =
        vexoText("Decrypting & importing '" + file + "'…", "'" + file + "' şifresi çözülüp içe aktarılıyor…");
    const auto work = [path, password = answer.text, root = settings->vmStorageRootPath,
                       stop = m->quitting.get_token()] {
        return VMSecurityVaultEngine::importEncryptedBundle(path, root, password, {.stop = stop});
    };
    try {
        const VMMachineSpec machine = co_await Platform::inBackground(work);
        if (!alive) co_return;
        const bool isStored = co_await m->addMachine(machine);
        if (!isStored) co_return;
        selectedSection = VMStudioSection::machines;
        statusBanner = vexoText("Decrypted & imported VM '" + machine.name + "' cleanly!",
                                "'" + machine.name + "' şifresi çözülerek güvenle içe aktarıldı!");
    } catch (const std::exception& error) {
        if (!alive) co_return;
        statusBanner = std::nullopt;
        errorBanner = Platform::errorText(error);
    }
}

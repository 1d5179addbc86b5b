// Locked machines, which start and change hands only for who knows the user's password.
#include "Platform/Security/UserPassword.h"
#include "VexoVM/Controller/Studio.h"

// Gives true for the right password, or at once if the user has none, and false for Cancel or
// three wrong ones. The studio may go away during each wait, so the token is tested before a
// member is touched again.
QCoro::Task<bool> VMStudioViewModel::Private::authenticateDeviceOwner(QString reason) {
    const auto alive = lifetime.token();
    const bool hasPassword = co_await Platform::Security::userHasPassword();
    if (!hasPassword) co_return true;
    if (!alive) co_return false;

    Platform::Alert alert;
    alert.message = reason;
    alert.information = vexoText("Enter your login password.", "Oturum açma parolanızı girin.");
    alert.buttons = {{.title = vexoText("OK", "Tamam"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    alert.field = Platform::Alert::Field{.masked = true};
    studio.desktop.activate();
    for (int attempt = 0; attempt < 3; ++attempt) {
        const Platform::AlertAnswer answer = co_await studio.desktop.ask(alert);
        // Buttons are told apart by their place in alert.buttons: 0 is OK. Putting Cancel first
        // would turn the two round.
        if (!alive || answer.button != 0) co_return false;
        const bool isRight = co_await Platform::Security::checkUserPassword(answer.text);
        // With the studio gone, another turn of the loop would use its desktop, so the result is
        // handed back as it stands. Callers test their own token.
        if (!alive || isRight) co_return isRight;
        alert.information = vexoText("That password isn't right. Try again.", "Parola doğru değil. Yeniden deneyin.");
    }
    co_return false;
}

// An unknown machine gives false and an unlocked one gives true, both without a question. Only a
// locked one leads to the password prompt.
QCoro::Task<bool> VMStudioViewModel::authorizeLockedVMIfNeeded(QUuid id, QString actionLabelEN, QString actionLabelTR) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return false;
    if (!machine->isLocked) co_return true;
    const QString name = machine->name;
    const QString reason =
        vexoText(actionLabelEN + " locked VM '" + name + "'", "Kilitli '" + name + "' makinesi için: " + actionLabelTR);
    const bool isOwner = co_await m->authenticateDeviceOwner(reason);
    // The banner is a member of this object, so it may be written only while the object lives.
    if (!alive) co_return false;
    if (!isOwner)
        statusBanner =
            vexoText("'" + name + "' is locked — authenticate with Touch ID or your Mac password to continue.",
                     "'" + name + "' kilitli — devam etmek için Touch ID veya Mac parolanızla doğrulama yapın.");
    co_return isOwner;
}

// Locking takes effect at once and asks for nothing. Only unlocking goes through
// authenticateDeviceOwner.
QCoro::Task<> VMStudioViewModel::toggleVMLock(QUuid id) {
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    const QString name = machine->name;
    if (!machine->isLocked) {
        updateMachine(id, [](VMMachineSpec& machine) { machine.isLocked = true; });
        statusBanner = vexoText("Locked '" + name + "' with Touch ID / macOS Login protection.",
                                "'" + name + "' Touch ID / macOS Parola korumasıyla kilitlendi.");
        co_return;
    }
    const QString reason = vexoText("Unlock '" + name + "' in VexoVM", "VexoVM'de '" + name + "' kilidini aç");
    const bool isOwner = co_await m->authenticateDeviceOwner(reason);
    if (!alive) co_return;
    if (isOwner) {
        updateMachine(id, [](VMMachineSpec& machine) { machine.isLocked = false; });
        statusBanner = vexoText("Unlocked '" + name + "'.", "'" + name + "' kilidi açıldı.");
    } else {
        // A cancelled prompt and three wrong passwords both arrive here as false and can't be told
        // apart.
        statusBanner = vexoText("Authentication cancelled — VM remains locked.",
                                "Kimlik doğrulama iptal edildi — VM kilitli kaldı.");
    }
}

// Locked machines, which start and change hands only for who knows the user's password.
#include "Platform/Security/UserPassword.h"
#include "VexoVM/Controller/Shared/Patience.h"
#include "VexoVM/Controller/Studio.h"

QCoro::Task<bool> VMStudioViewModel::Private::authenticateDeviceOwner(QString reason, QuestionAbout about) {
    const bool hasPassword = co_await Platform::Security::userHasPassword();
    if (!hasPassword) co_return true;

    Platform::Alert alert;
    alert.message = reason;
    alert.information = vexoText("Enter your login password.", "Oturum açma parolanızı girin.");
    alert.buttons = {{.title = vexoText("OK", "Tamam"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    alert.field = Platform::Alert::Field{.masked = true};
    for (int attempt = 0; attempt < 3; ++attempt) {
        const Platform::AlertAnswer answer = co_await askWhoClicked(studio, alert, about);
        if (answer.button != 0) co_return false;
        const bool isRight = co_await Platform::Security::checkUserPassword(answer.text);
        if (isRight) co_return true;
        alert.information = vexoText("That password isn't right. Try again.", "Parola doğru değil. Yeniden deneyin.");
    }
    co_return false;
}

QCoro::Task<> VMStudioViewModel::authorizeLockedVMIfNeeded(QUuid id, QString question, Asker by, bool isBeforeStart) {
    const VMMachineSpec machine = requireMachine(id);
    if (!machine.isLocked) co_return;
    const QString refusal =
        vexoText("'{0}' is locked — authenticate with your login password to continue.",
                 "'{0}' kilitli — devam etmek için oturum açma parolanızla doğrulama yapın.", {machine.name});
    const QuestionAbout about{
        .machine = id,
        .by = by,
        .isBeforeStart = isBeforeStart,
        .refusal = vexoText("'{0}' is locked — start it on the computer, with your login password.",
                            "'{0}' kilitli — bilgisayarda, oturum açma parolanızla başlatın.", {machine.name}),
        .holds = [this, id] { return this->machine(id) && this->machine(id)->isLocked; }};
    if (by == Asker::launch) throw Refused(question, about); // also where the account has no password
    const bool isOwner = co_await m->authenticateDeviceOwner(question, about);
    if (!isOwner) throw Declined(refusal);
}

Operation VMStudioViewModel::toggleVMLock(QUuid id) {
    const VMMachineSpec machine = requireMachine(id);
    const QString name = machine.name;
    if (!machine.isLocked) {
        updateMachine(id, [](VMMachineSpec& machine) { machine.isLocked = true; });
        const bool hasPassword = co_await Platform::Security::userHasPassword();
        if (!hasPassword)
            co_return {vexoText(
                "Locked '{0}', but nothing is asked until your account has a login password.",
                "'{0}' kilitlendi, ancak hesabınızın oturum açma parolası olmadıkça hiçbir şey sorulmaz.", {name})};
        co_return {vexoText("Locked '{0}' with login password protection.",
                            "'{0}' oturum açma parolası korumasıyla kilitlendi.", {name})};
    }
    const QString reason = vexoText("Unlock '{0}' in VexoVM", "VexoVM'de '{0}' kilidini aç", {name});
    if (!co_await m->authenticateDeviceOwner(reason, {.machine = id}))
        throw Declined(vexoText("Authentication cancelled — VM remains locked.",
                                "Kimlik doğrulama iptal edildi — VM kilitli kaldı."));
    updateMachine(id, [](VMMachineSpec& machine) { machine.isLocked = false; });
    co_return {vexoText("Unlocked '{0}'.", "'{0}' kilidi açıldı.", {name})};
}

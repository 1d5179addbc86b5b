#include "VexoVMCore/Provisioning/FirstBootPasswords.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QRandomGenerator>

using namespace Qt::StringLiterals;

namespace {

const QString linuxAccount = u"first-boot-password-linux"_s, windowsAccount = u"first-boot-password-windows"_s;

// People read these and type them at a guest's console: nothing that looks alike, or moves with the keyboard's layout.
constexpr auto smallLetters = "bcdefghjknprstuvx"_L1, capitalLetters = "BCDEFGHJKNPRSTUVX"_L1,
               plainDigits = "23456789"_L1;

QString randomText(const QString& alphabet, int length) {
    QString text;
    while (text.size() < length) text += alphabet[QRandomGenerator::system()->bounded(alphabet.size())];
    return text;
}

} // namespace

FirstBootPasswords FirstBootPasswords::loadOrMake() {
    const QString plain = QString(smallLetters) + plainDigits;
    // Windows wants three kinds of characters.
    FirstBootPasswords passwords{randomText(plain, 6), randomText(capitalLetters, 1) + randomText(smallLetters, 1) +
                                                           randomText(plain, 8) + randomText(plainDigits, 1)};
    const auto settle = [&](QString& password, const QString& account) {
        try {
            if (const auto kept = VexoKeychainStore::load(VMStore::keychainService(), account))
                password = *kept;
            else if (VexoKeychainStore::exists(VMStore::keychainService(),
                                               account)) // guests have it: never overwritten
                passwords.whyNotKept = u"The keyring is locked."_s;
            else
                VexoKeychainStore::save(password, VMStore::keychainService(), account);
        } catch (const VexoKeychainError& error) {
            passwords.whyNotKept = error.text();
        }
    };
    settle(passwords.linuxGuests, linuxAccount);
    settle(passwords.windowsGuests, windowsAccount);
    return passwords;
}

void FirstBootPasswords::save() const {
    VexoKeychainStore::save(linuxGuests, VMStore::keychainService(), linuxAccount);
    VexoKeychainStore::save(windowsGuests, VMStore::keychainService(), windowsAccount);
}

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

FirstBootPasswords FirstBootPasswords::loadOrMake(const std::optional<FirstBootPasswords>& earlier) {
    const QString plain = QString(smallLetters) + plainDigits;
    // Windows wants three kinds of characters.
    const FirstBootPasswords made{randomText(plain, 6), randomText(capitalLetters, 1) + randomText(smallLetters, 1) +
                                                            randomText(plain, 8) + randomText(plainDigits, 1)};
    FirstBootPasswords passwords;
    const auto settle = [&](QString FirstBootPasswords::*password, const QString& account) {
        try {
            const auto kept = VexoKeychainStore::read(VMStore::keychainService(), account);
            QString& chosen = passwords.*password;
            chosen = kept.value_or(earlier ? (*earlier).*password : QString());
            if (chosen.isEmpty()) chosen = made.*password;
            if (!kept) VexoKeychainStore::save(chosen, VMStore::keychainService(), account);
        } catch (const VexoKeychainError& error) {
            passwords.whyNotKept = error.text();
        }
    };
    settle(&FirstBootPasswords::linuxGuests, linuxAccount);
    settle(&FirstBootPasswords::windowsGuests, windowsAccount);
    return passwords;
}

void FirstBootPasswords::save() const {
    VexoKeychainStore::save(linuxGuests, VMStore::keychainService(), linuxAccount);
    VexoKeychainStore::save(windowsGuests, VMStore::keychainService(), windowsAccount);
}

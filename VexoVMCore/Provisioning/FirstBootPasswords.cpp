#include "VexoVMCore/Provisioning/FirstBootPasswords.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QMutex>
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

FirstBootPasswords makePasswords() {
    const QString plain = QString(smallLetters) + plainDigits;
    // Windows wants three kinds of characters.
    return {randomText(plain, 6), randomText(capitalLetters, 1) + randomText(smallLetters, 1) + randomText(plain, 8) +
                                      randomText(plainDigits, 1)};
}

FirstBootPasswords lookUp(bool keeps) {
    static QMutex oneAtATime; // the keyring may be asking the user for its password
    const QMutexLocker lock(&oneAtATime);
    static const FirstBootPasswords made = makePasswords();
    static std::optional<QString> whyGuestsPasswordsAreNotKept;
    FirstBootPasswords passwords;
    const auto settle = [&](QString FirstBootPasswords::*password, const QString& account) {
        try {
            const QString kept = VexoKeychainStore::read(VMStore::keychainService(), account).value_or(QString());
            passwords.*password = kept.isEmpty() ? made.*password : kept;
            if (!kept.isEmpty()) return;
            if (keeps && !passwords.whyNotKept) // who has just refused isn't asked again
                VexoKeychainStore::save(made.*password, VMStore::keychainService(), account);
            else
                passwords.areKept = false;
        } catch (const VexoKeychainError& error) {
            passwords.areKept = false;
            passwords.whyNotKept = error.text();
        }
    };
    settle(&FirstBootPasswords::linuxGuests, linuxAccount);
    settle(&FirstBootPasswords::windowsGuests, windowsAccount);
    if (keeps) whyGuestsPasswordsAreNotKept = passwords.whyNotKept;
    if (!passwords.areKept && !passwords.whyNotKept) passwords.whyNotKept = whyGuestsPasswordsAreNotKept;
    return passwords;
}

} // namespace

FirstBootPasswords FirstBootPasswords::load() { return lookUp(false); }

FirstBootPasswords FirstBootPasswords::loadAndKeep() { return lookUp(true); }

void FirstBootPasswords::save() const {
    VexoKeychainStore::save(linuxGuests, VMStore::keychainService(), linuxAccount);
    VexoKeychainStore::save(windowsGuests, VMStore::keychainService(), windowsAccount);
}

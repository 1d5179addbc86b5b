/*
 * Builds the vault's errors: the constructor has problem() choose a text in two languages for the
 * kind, and keeps the kind for code to test.
 */
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"

static QString problem(VMProVaultError::Kind kind, const QString& message) {
    using Kind = VMProVaultError::Kind;
    // Only ioFailure uses the message; the other kinds drop it. There is no default, so a new kind
    // needs its own case: without one it would reach Q_UNREACHABLE, where behaviour is undefined.
    switch (kind) {
    case Kind::ioFailure:
        return vexoText("Encrypted vault I/O failed: {0}", "Şifreli kasa okunamadı ya da yazılamadı: {0}", {message});
    case Kind::emptyPassword:
        return vexoText("Please enter a non-empty vault password.", "Lütfen kasa için boş olmayan bir parola girin.");
    case Kind::invalidEncryptedArchive:
        return vexoText("File is not a valid VexoVM encrypted archive (.vexovm.enc).",
                        "Dosya geçerli bir şifreli VexoVM arşivi (.vexovm.enc) değil.");
    case Kind::wrongPasswordOrCorrupted:
        return vexoText("Incorrect password or corrupted encrypted VM archive.",
                        "Parola yanlış ya da şifreli VM arşivi bozuk.");
    case Kind::keyDerivationFailed:
        return vexoText("PBKDF2 key derivation failed.", "PBKDF2 anahtar türetimi başarısız oldu.");
    }
    Q_UNREACHABLE();
}

VMProVaultError::VMProVaultError(Kind kind, const QString& message)
    : Platform::Error(problem(kind, message))
    , kind(kind) {}

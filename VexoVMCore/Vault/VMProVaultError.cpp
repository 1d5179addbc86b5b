#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"

static QString problem(VMProVaultError::Kind kind, const QString& message) {
    using Kind = VMProVaultError::Kind;
    switch (kind) {
    case Kind::ioFailure: return QStringLiteral("Encrypted vault I/O failed: ") + message;
    case Kind::emptyPassword: return QStringLiteral("Please enter a non-empty vault password.");
    case Kind::invalidEncryptedArchive:
        return QStringLiteral("File is not a valid VexoVM encrypted archive (.vexovm.enc).");
    case Kind::wrongPasswordOrCorrupted: return QStringLiteral("Incorrect password or corrupted encrypted VM archive.");
    case Kind::keyDerivationFailed: return QStringLiteral("PBKDF2 key derivation failed.");
    }
    Q_UNREACHABLE();
}

VMProVaultError::VMProVaultError(Kind kind, const QString& message)
    : Platform::Error(problem(kind, message))
    , kind(kind) {}

#include "VexoVMCore/Mobile/MobilePairingPIN.h"
#include "Platform/Security/Hash.h"
#include "Platform/Security/Random.h"
#include <QtEndian>

constexpr int guessesPerLock = 5;

MobilePairingPIN MobilePairingPIN::make(const QDateTime& now) {
    const auto number = qFromUnaligned<quint32>(Platform::Security::randomBytes(4).constData());
    MobilePairingPIN pin;
    pin.m_digits = QString::number(number % 1'000'000).rightJustified(6, u'0');
    pin.m_expiresAt = now.addSecs(600);
    return pin;
}

void MobilePairingPIN::rememberGuessesAt(const MobilePairingPIN& earlier) {
    m_lockedUntil = earlier.m_lockedUntil;
    m_failedAttempts = earlier.m_failedAttempts;
}

int MobilePairingPIN::lockSeconds() const { return 60 << std::clamp(m_failedAttempts / guessesPerLock - 1, 0, 10); }

std::optional<PairError> MobilePairingPIN::refusal(const QString& guess, const QDateTime& now) {
    if (m_lockedUntil && now < *m_lockedUntil) return PairError::locked;
    if (!isValid(now)) return PairError::expired;
    if (Platform::Security::constantTimeEqual(guess.trimmed().toUtf8(), m_digits.toUtf8())) return {};
    if (++m_failedAttempts % guessesPerLock == 0) m_lockedUntil = now.addSecs(lockSeconds());
    return PairError::invalidPin;
}

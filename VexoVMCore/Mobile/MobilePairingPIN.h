#pragma once
#include <QDateTime>
#include <optional>

enum class PairError { locked, expired, invalidPin };

// The six digits that admit one phone. They hold for ten minutes, and five wrong guesses cost a minute.
class MobilePairingPIN {
public:
    MobilePairingPIN() = default;                                       // none: admits nobody
    static MobilePairingPIN make(const QDateTime& now = currentTime()); // throws without random bytes

    const QString& digits() const { return m_digits; }
    const QDateTime& expiresAt() const { return m_expiresAt; }
    bool isValid(const QDateTime& now = currentTime()) const { return !m_digits.isEmpty() && now < m_expiresAt; }
    std::optional<PairError> refusal(const QString& guess, const QDateTime& now = currentTime());

private:
    static QDateTime currentTime() { return QDateTime::currentDateTimeUtc(); }

    QString m_digits;
    QDateTime m_expiresAt;
    std::optional<QDateTime> m_lockedUntil;
    int m_failedAttempts = 0;
};

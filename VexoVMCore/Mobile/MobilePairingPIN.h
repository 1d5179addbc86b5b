#pragma once
#include <QDateTime>
#include <optional>

enum class PairError { locked, expired, invalidPin };

// The six digits that admit one phone. They hold for ten minutes. Five wrong guesses cost a minute, and each further
// five twice as long as the last.
class MobilePairingPIN {
public:
    MobilePairingPIN() = default;                                       // none: admits nobody
    static MobilePairingPIN make(const QDateTime& now = currentTime()); // throws without random bytes
    // For one that comes by itself: a page that stays open for weeks gives nobody guesses without end.
    void rememberGuessesAt(const MobilePairingPIN& earlier);

    const QString& digits() const { return m_digits; }
    const QDateTime& expiresAt() const { return m_expiresAt; }
    bool isValid(const QDateTime& now = currentTime()) const { return !m_digits.isEmpty() && now < m_expiresAt; }
    std::optional<PairError> refusal(const QString& guess, const QDateTime& now = currentTime());
    int lockSeconds() const; // after as many wrong guesses as there were

private:
    static QDateTime currentTime() { return QDateTime::currentDateTimeUtc(); }

    QString m_digits;
    QDateTime m_expiresAt;
    std::optional<QDateTime> m_lockedUntil;
    int m_failedAttempts = 0;
};

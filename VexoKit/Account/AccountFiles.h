#pragma once
#include <QStringList>
#include <optional>

// The account.json that all applications of the suite share, with a token for each gateway. An older sibling keeps a
// file of its own, which is read second and kept in step. Everything here waits for the disk.
class AccountFiles {
public:
    // Without a folder: that of PELLANDON_ACCOUNT_DIR, else the usual ones. Touches no file.
    AccountFiles(const std::optional<QString>& accountDirectory, const std::optional<QString>& legacyAccountDirectory);

    std::optional<QString> token(const QString& gateway) const;
    // What changes a token throws Platform::Files::Error, and keeps what else the files hold.
    void saveToken(const QString& gateway, const QString& token) const; // a blank one changes nothing
    void clearToken(const QString& gateway) const;

private:
    QStringList paths() const;

    QString m_primaryAccountFile;
    std::optional<QString> m_legacyAccountFile;
};

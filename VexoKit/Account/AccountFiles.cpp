/*
 * Keeps account tokens in JSON files, one entry for each gateway, in a first file and sometimes an
 * older second one. The constructor settles the paths, and the other methods work through them in
 * that order. Reading forgives a bad file, whereas saving must not overwrite entries it couldn't
 * read, so the two load their maps differently.
 */
#include "VexoKit/Account/AccountFiles.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include <QFileInfo>

using namespace Qt::StringLiterals;
namespace Files = Platform::Files;

namespace {

using AccountEntries = QMap<QString, QString>;

// The gateway's text is used as it stands, so the same address with a slash at its end would be
// another entry.
QString tokenKey(const QString& gateway) { return u"account-token "_s + gateway; }
QString accountFileIn(const QString& folder) { return folder + u"/account.json"_s; }

// The second variable counts only when the first isn't set at all. A first one that is set but
// blank gives an empty result, and the constructor then uses the default folders.
QString folderOfEnvironment() {
    return qEnvironmentVariable("PELLANDON_ACCOUNT_DIR", qEnvironmentVariable("VEXONOTES_ACCOUNT_DIR")).trimmed();
}

AccountEntries readableEntries(const QString& path) {
    try {
        return Json::read<AccountEntries>(Files::read(path));
    } catch (const Platform::Error&) {
        return {};
    }
}

// A file that can't be read may hold other tokens, so that throws. A damaged one stays beside the new.
AccountEntries entriesToKeep(const QString& path) {
    // Only a JSON error is caught below. A failed read passes to the caller before anything is
    // written, which leaves the file as it was.
    if (!Platform::hasFile(path)) return {};
    try {
        return Json::read<AccountEntries>(Files::read(path));
    } catch (const Json::Error&) {
        // The time in milliseconds keeps the names of several damaged files apart.
        Files::moveOver(path, path + u".damaged-"_s + QString::number(QDateTime::currentMSecsSinceEpoch()));
        return {};
    }
}

void persistPrivateMap(const AccountEntries& entries, const QString& path) {
    Files::replace(path, Json::write(entries), Files::privateFile);
}

// The whole map is read, changed and written back, so the tokens of other gateways are kept.
void setEntry(const QString& path, const QString& key, const QString& value) {
    Files::makePrivateFolder(QFileInfo(path).path());
    AccountEntries entries = entriesToKeep(path);
    entries.insert(key, value);
    persistPrivateMap(entries, path);
}

} // namespace

AccountFiles::AccountFiles(const std::optional<QString>& accountDirectory,
                           const std::optional<QString>& legacyAccountDirectory) {
    // A folder given by the caller rules out both the environment and the defaults, and there is
    // an older file only if its folder is given too.
    if (accountDirectory) {
        m_primaryAccountFile = accountFileIn(*accountDirectory);
        if (legacyAccountDirectory) m_legacyAccountFile = accountFileIn(*legacyAccountDirectory);
    } else if (const QString folder = folderOfEnvironment(); !folder.isEmpty()) {
        // With a folder from the environment there is no second file, so the default locations
        // aren't touched.
        m_primaryAccountFile = accountFileIn(folder);
    } else {
        m_primaryAccountFile = accountFileIn(Files::applicationSupport() + u"/PellandOn"_s);
        m_legacyAccountFile = accountFileIn(Files::applicationSupport() + u'/' + vexoIdentifier(u"vexonotes"_s));
    }
}

QStringList AccountFiles::paths() const {
    QStringList paths{m_primaryAccountFile};
    if (m_legacyAccountFile) paths.append(*m_legacyAccountFile);
    return paths;
}

// A blank entry counts as none, and the search goes on in the older file.
std::optional<QString> AccountFiles::token(const QString& gateway) const {
    for (const QString& path : paths()) {
        const QString token = readableEntries(path).value(tokenKey(gateway)).trimmed();
        if (!token.isEmpty()) return token;
    }
    return {};
}

void AccountFiles::saveToken(const QString& gateway, const QString& token) const {
    const QString value = token.trimmed();
    // A blank token is ignored and doesn't erase the stored one; that is the work of clearToken.
    if (value.isEmpty()) return;
    // This stands outside the try, so a failure here reaches the caller and the older file isn't
    // changed.
    setEntry(m_primaryAccountFile, tokenKey(gateway), value);
    try {
        if (m_legacyAccountFile) setEntry(*m_legacyAccountFile, tokenKey(gateway), value);
    } catch (const Files::Error& error) {
        qWarning("The older account file is out of step: %s", error.what()); // the first file is the one that counts
    }
}

// Both files are gone through, since token() would otherwise find the entry left in the older one.
// A file without the entry isn't rewritten.
void AccountFiles::clearToken(const QString& gateway) const {
    for (const QString& path : paths()) {
        AccountEntries entries = readableEntries(path);
        if (entries.remove(tokenKey(gateway))) persistPrivateMap(entries, path);
    }
}

#include "VexoVMCore/Guests/Bridge/BridgeTokens.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Security/Hash.h"
#include "Platform/Security/Random.h"

// Throws while its drive can't tell.
static QMap<QString, QString> storedTokens(const QString& file) try {
    return Platform::hasFile(file) ? Json::read<QMap<QString, QString>>(OwnFiles::read(file))
                                   : QMap<QString, QString>();
} catch (const Json::Error&) { // they are of no use: machines get new ones
    return {};
}

BridgeTokens::BridgeTokens(QString file) : m_file(std::move(file)) {
    try {
        takeOver(storedTokens(m_file));
    } catch (const Platform::Files::Error&) { // they hold again once one is stored
    }
}

void BridgeTokens::takeOver(const QMap<QString, QString>& stored) {
    for (auto entry = stored.begin(); entry != stored.end(); ++entry)
        if (const QUuid id = QUuid::fromString(entry.key()); !id.isNull() && !entry->isEmpty())
            m_tokens.insert(id, *entry);
}

QString BridgeTokens::of(const QUuid& vmID) {
    const bool isNew = !m_tokens.contains(vmID);
    if (isNew) m_tokens.insert(vmID, QString::fromLatin1(Platform::Security::randomBytes(32).toHex()));
    if (isNew || m_isUnsaved.exchange(false)) store();
    return m_tokens.value(vmID);
}

std::optional<QUuid> BridgeTokens::machineWith(const QString& token) const {
    const QByteArray presented = token.toUtf8();
    for (auto entry = m_tokens.begin(); entry != m_tokens.end(); ++entry)
        if (Platform::Security::constantTimeEqual(entry->toUtf8(), presented)) return entry.key();
    return {};
}

std::optional<QUuid> BridgeTokens::machineWithDigest(const QString& digest) const {
    for (auto entry = m_tokens.begin(); entry != m_tokens.end(); ++entry)
        if (Platform::Security::Sha256::hex(entry->toUtf8()) == digest) return entry.key();
    return {};
}

void BridgeTokens::store() {
    m_writer.async([this, alive = m_lifetime.token(), tokens = m_tokens] {
        try {
            auto stored = storedTokens(m_file); // perhaps only readable by now
            for (auto entry = tokens.cbegin(); entry != tokens.cend(); ++entry)
                if (QString& known = stored[Json::encode(entry.key()).toString()]; known.isEmpty()) known = *entry;
            Platform::Files::makeFolder(QFileInfo(m_file).path());
            OwnFiles::replace(m_file, Json::write(stored, {.pretty = false}), Platform::Files::privateFile);
            Platform::onMainThread([this, alive, stored] {
                if (alive) takeOver(stored);
            });
        } catch (const Platform::Error& error) {
            m_isUnsaved = true; // until one is asked for again
            qWarning("Guests' tokens last only until quitting: %s", error.what());
        }
    });
}

/*
 * Keeps the preferences in memory and saves them in the background. The file is loaded once, on
 * first use, and reads are answered from m_values. A change updates m_values, marks its key in
 * m_unsaved and queues a save, which merges the marked keys into what the file holds by then.
 * m_mutex guards both members and is not held during file work, so readers don't wait for the
 * drive.
 */
#include "Platform/Foundation/Preferences.h"
#include "Platform/Foundation/Files.h"
#include <QLockFile>
#include <QStandardPaths>
#include <shared_mutex>
#include <unistd.h>

namespace Platform::Preferences {
namespace {

class Store {
public:
    Store()
        : m_folder(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + QStringLiteral("/VexoVM"))
        , m_path(m_folder + QStringLiteral("/preferences.json")) {
        try {
            m_values = load().value_or(QJsonObject());
        } catch (const std::exception& error) {
            // The program goes on with no values. No key is marked as unsaved, so this alone never
            // empties the file.
            qWarning("The preferences can't be read: %s", error.what());
        }
    }

    QJsonValue value(const QString& key) const {
        const std::shared_lock lock(m_mutex);
        return m_values.value(key);
    }

    bool set(const QString& key, const QJsonValue& value) {
        const std::unique_lock lock(m_mutex);
        // An absent key reads as undefined, so removing one that isn't there changes nothing and
        // queues no save.
        if (m_values.value(key) == value) return false;
        put(m_values, key, value);
        m_unsaved.insert(key);
        m_writer.async([this] { save(); });
        return true;
    }

    void flush() {
        m_writer.sync([this] { save(); }); // again, where there was no room before
    }

private:
    static void put(QJsonObject& values, const QString& key, const QJsonValue& value) {
        if (value.isUndefined())
            values.remove(key);
        else
            values.insert(key, value);
    }

    // Nothing where the file is damaged. Neither Files nor Json reads it: they tell of a fault in the user's language,
    // which stands in this very file.
    std::optional<QJsonObject> load() const {
        // Only a missing file counts as empty. Any other fault goes on to the open below and is
        // thrown, so that save() doesn't replace a file it couldn't read.
        if (::access(QFile::encodeName(m_path).constData(), F_OK) != 0 && errno == ENOENT) return QJsonObject();
        QFile file(m_path);
        const QByteArray bytes = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
        if (file.error() != QFileDevice::NoError) throw std::runtime_error(file.errorString().toStdString());
        QJsonParseError problem;
        const QJsonDocument stored = QJsonDocument::fromJson(bytes, &problem);
        if (stored.isObject()) return stored.object();
        qWarning("The file of preferences is damaged, and kept beside a new one: %s",
                 qUtf8Printable(problem.errorString()));
        // QFile::rename() doesn't overwrite, so an older damaged copy has to go first.
        QFile::remove(m_path + QStringLiteral(".damaged"));
        QFile::rename(m_path, m_path + QStringLiteral(".damaged"));
        return {};
    }

    // Writes only what was changed here: another process of the user may have changed other keys.
    void save() {
        QSet<QString> keys;
        QJsonObject values;
        {
            const std::unique_lock lock(m_mutex);
            keys = std::exchange(m_unsaved, {});
            values = m_values;
        }
        // One save takes all keys marked so far; those queued behind it may find nothing left.
        if (keys.isEmpty()) return;
        try {
            Files::makeFolder(m_folder);
            // Held from load to replace. Otherwise two processes could read the same file, and the
            // later one would write over the other's key. The lock file lies in the folder, which
            // therefore has to be made first.
            QLockFile lock(m_path + QStringLiteral(".lock"));
            if (!lock.lock()) throw Files::Error(m_path, translated("The preferences can't be locked."));
            // After damage the file is rebuilt from all values in memory, not just the changed
            // ones.
            QJsonObject stored = load().value_or(values);
            // A key removed here has an undefined value, which makes put() remove it from the
            // file, too.
            for (const QString& key : keys) put(stored, key, values.value(key));
            Files::replace(m_path, Json::write(stored), Files::privateFile);
        } catch (const std::exception& error) {
            qWarning("The preferences are not saved yet: %s", error.what());
            const std::unique_lock lock(m_mutex);
            // Marked again, these keys go out with the next change or flush(), with the values
            // they have by then.
            m_unsaved.unite(keys);
        }
    }

    const QString m_folder, m_path;
    mutable std::shared_mutex m_mutex;
    QJsonObject m_values;
    QSet<QString> m_unsaved;
    SerialQueue m_writer{QStringLiteral("preferences")};
};

// Other threads may read while the process ends: the store outlives them, and only its last changes are awaited.
Store& store() {
    static auto* store = new Store;
    static const auto atEnd = qScopeGuard([] { store->flush(); });
    return *store;
}

} // namespace

QJsonValue value(const QString& key) { return store().value(key); }

void setValue(const QString& key, const QJsonValue& value) {
    // Posted after set() has released m_mutex, so a handler may read or change preferences itself.
    if (store().set(key, value)) didChange.post(key);
}

void flush() { store().flush(); }

} // namespace Platform::Preferences

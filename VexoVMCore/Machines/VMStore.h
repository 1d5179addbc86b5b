#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/Published.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMStackSpec.h"
#include "VexoVMCore/Machines/VexoVMSettings.h"
#include <QCoroTask>
#include <QTimer>
#include <mutex>

// The inventory file: machines, stacks and settings, read and written in one piece. It belongs to the main thread;
// only save() may run elsewhere.
class VMStore {
public:
    struct PersistedState {
        QList<VMMachineSpec> machines;
        QList<VMStackSpec> stacks;
        VexoVMSettings settings;
        QStringList quittingHasCost; // and nobody has closed that yet
        QList<QUuid> hibernated;     // when their drives were last seen: one may be away at the next launch
        bool operator==(const PersistedState&) const = default;

        static void fields(auto& f) {
            f.field("machines", &PersistedState::machines);
            f.field("stacks", &PersistedState::stacks);
            f.field("settings", &PersistedState::settings);
            f.field("quittingHasCost", &PersistedState::quittingHasCost);
            f.field("hibernated", &PersistedState::hibernated);
        }
    };

    explicit VMStore(const QString& directory = defaultDirectory());
    ~VMStore(); // after the last state is written
    static QString defaultDirectory();

    // Never fails: a file that can't be read counts as empty, and loadProblem() says what is wrong with it. The first
    // save moves such a file aside instead of replacing it; while there is nothing to save, it stays where it is. One
    // that turns up later, with its drive or out of a backup, is the next launch's list: from then on this one is
    // written beside it, and its machines join the others.
    PersistedState load();
    const std::optional<QString>& loadProblem() const { return m_loadProblem; }
    // What load() had to pass over in a file that could be read: single values and records, as a newer version may have
    // written them. They stay in the file.
    const QStringList& unreadParts() const { return m_unreadParts; }
    bool keepsDamagedFile() const; // an earlier inventory, which may name machines that today's doesn't

    // Replaces the file or, when it throws, leaves it as it was.
    void save(const PersistedState& state);

    // Saves in the background, a moment later. Of states that follow one another quickly only the last is written.
    // One that can't be written is reported once, and tried again every few seconds.
    void persist(PersistedState state);
    // Writes the last state at once and tells when it is on the disk; false when it can't be written. Ask before files
    // go that an older state still names, and before a success is announced. Asking again tries again.
    QCoro::Task<bool> written();
    // Waits until the last state is written; false when it can't be. Only for quitting.
    bool flush();

    // Called on the main thread.
    std::function<void(const QString& path)> onDamagedFileKept; // where the inventory that wasn't read is now
    std::function<void()> onRestored;                           // another list has taken this one's place
    void lookForRestored();                                     // else it is noticed with the next change
    std::function<void(const QString& problem)> onSaveFailed;
    Platform::Published<bool> isUnsaved; // the last state couldn't be written, and is being tried again

    // The user's keys for AI providers, in the desktop's keyring. It may ask the user for its password and wait: not on
    // the main thread. Saving throws VexoKeychainError; a blank key is deleted.
    static QString keychainService();
    static QString keychainAccount(const VexoAIConfig& config); // one for each server: none is told another's key
    static void saveAIAPIKey(const QString& key, const VexoAIConfig& config);
    static std::optional<QString> loadAIAPIKey(const VexoAIConfig& config);
    static void deleteAIAPIKey(const VexoAIConfig& config);
    static bool hasSavedAIAPIKey(const VexoAIConfig& config); // never asks the user anything

private:
    bool isFileUnread() const;
    bool yieldToRestored(); // false when the file can't be read
    void keepDamagedFile();
    bool writePending(); // false when it can't be written
    void wasTried(bool isWritten);
    template<class... Text> void report(std::function<void(const Text&...)> VMStore::*listener, const Text&... text) {
        Platform::onMainThread([this, alive = m_lifetime.token(), listener, text...] {
            if (alive && this->*listener) (this->*listener)(text...);
        });
    }

    const QString m_path;
    QString m_ownPath = m_path; // beside it, once that holds another list
    std::mutex m_fileLock;      // one save at a time, and none while loading
    struct Known {
        PersistedState state;
        std::optional<size_t> fileHash; // none when no file held it
    };
    std::optional<Known> m_known; // what was last loaded or saved
    Json::StoredDocument m_document;
    std::optional<QString> m_loadProblem;
    QStringList m_unreadParts;

    std::mutex m_pendingLock;
    std::optional<PersistedState> m_pending;
    bool m_isPendingReported = false;
    QTimer m_timer, m_retryTimer;
    Platform::Lifetime m_lifetime;
    Platform::SerialQueue m_queue;
};

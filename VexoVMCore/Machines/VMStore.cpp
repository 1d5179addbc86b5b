/*
 * Loads the inventory and writes it back without overwriting a list that it hasn't read. persist()
 * leaves the newest state in m_pending; a timer, written() or flush() then has writePending() take
 * it on the serial queue and pass it to save(). m_known remembers the last state and the hash of
 * its file, by which save() notices foreign content: a readable file keeps its place and this list
 * moves beside it, an unreadable one is renamed. load() comes first, as it sets m_known, and it
 * also collects machines from files that were moved aside earlier.
 */
#include "VexoVMCore/Machines/VMStore.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Folded.h"
#include "Platform/Foundation/NewFile.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <QDir>

using namespace Platform;

VMStore::VMStore(const QString& directory)
    : m_path(directory + QStringLiteral("/vm-inventory.json"))
    , m_queue(QStringLiteral("inventory")) {
    m_timer.setInterval(100);
    m_retryTimer.setInterval(3000);
    for (QTimer* timer : {&m_timer, &m_retryTimer}) {
        timer->setSingleShot(true);
        // Both timers only hand the work to the queue, so their writes don't hold up the main
        // thread.
        timer->callOnTimeout([this] { m_queue.async([this] { writePending(); }); });
    }
}

// flush() waits for the queue, so the pending state is written while the members that
// writePending() uses still exist.
VMStore::~VMStore() { flush(); }

QString VMStore::defaultDirectory() { return Files::applicationSupport() + QStringLiteral("/VexoVM"); }

// Some drives know no file without a name: a process that was killed has left its draft there.
static void removeDrafts(const QString& path) {
    const QFileInfo file(NewFile::placeOf(path));
    for (const QString& name :
         file.dir().entryList({file.fileName() + QStringLiteral(".unfinished-??????")}, QDir::Files))
        file.dir().remove(name);
}

// Who copies a machine's entry by hand copies its identifier along. Each of the two would then pass for the other, also
// when one is deleted.
static QByteArray withOwnIdentifiers(const QByteArray& inventory) {
    QJsonObject lists = Json::parse(inventory).toObject();
    const QJsonObject before = lists;
    for (const QString& key : {QStringLiteral("machines"), QStringLiteral("stacks")}) {
        QJsonArray records = lists.value(key).toArray();
        // Kept for each list separately. The first record keeps its identifier and later ones get
        // new ones: A, B, A becomes A, B, C. Stacks that name A go on meaning the first.
        QSet<QString> taken;
        for (QJsonValueRef record : records) {
            const QString id = Json::Detail::identifierOf(record);
            if (!id.isEmpty() && taken.contains(id)) {
                QJsonObject copy = record.toObject();
                copy[QStringLiteral("id")] = Json::encode(QUuid::createUuid());
                copy.remove(QStringLiteral("macAddress")); // it gets one of its own
                record = copy;
            }
            taken += id;
        }
        if (!records.isEmpty()) lists[key] = records;
    }
    // Without a duplicate the bytes are passed on as they came, not encoded anew.
    return lists == before ? inventory : Json::document(lists, false);
}

static VMStore::PersistedState readInventory(const QByteArray& bytes, Json::StoredDocument& document) {
    return document.read<VMStore::PersistedState>(withOwnIdentifiers(bytes));
}

// The reason stands before the time in these names, so the reversed order has the "replaced" files
// ahead of the "damaged" ones, and the latest first within each.
static QFileInfoList movedAside(const QDir& folder) { // the latest first
    return folder.entryInfoList(
        {QStringLiteral("vm-inventory damaged *.json"), QStringLiteral("vm-inventory replaced *.json")}, QDir::Files,
        QDir::Name | QDir::Reversed);
}

static QString nameAside(const QString& inventory, const QString& reason) {
    // The year comes first and every part has a fixed width, so that movedAside() can sort by
    // name. Its filters also rely on the words before the time.
    const QString name = QDateTime::currentDateTime().toString(QStringLiteral("yyyy-MM-dd HH-mm-ss")),
                  kept = QStringLiteral("%1/vm-inventory %2 %3").arg(QFileInfo(inventory).path(), reason, name);
    QString path = kept + QStringLiteral(".json");
    // A second file within the same second gets " (2)", the next " (3)", so none takes the place
    // of another.
    for (int i = 2; OwnFiles::exists(path); ++i) path = QStringLiteral("%1 (%2).json").arg(kept).arg(i);
    return path;
}

// An earlier version moves an inventory aside that has one value which it doesn't know, and begins anew. Whoever goes
// back to it and comes forward again finds the machines here, with their stacks. Returns whether the file lists no
// others.
static bool giveBack(const QString& inventory, VMStore::PersistedState& state) {
    Json::StoredDocument document;
    VMStore::PersistedState earlier;
    try {
        earlier = readInventory(OwnFiles::read(inventory), document);
    } catch (const Platform::Error&) {
        return false;
    }
    bool isComplete = document.problems().isEmpty();
    QSet<QUuid> returned;
    for (VMMachineSpec machine : earlier.machines) {
        const QString folder = QDir::cleanPath(machine.bundlePath);
        // Either match is enough: the same machine may be listed under a new identifier or with
        // another folder.
        const auto isListed = [&](const VMMachineSpec& other) {
            return other.id == machine.id || QDir::cleanPath(other.bundlePath) == folder;
        };
        if (std::ranges::any_of(state.machines, isListed)) continue;
        const QString drive = QFileInfo(folder).path();
        const bool answers = driveAnswers(drive);
        if (!answers || !OwnFiles::exists(machine.diskImagePath())) { // it was deleted, or its drive is away
            // If the folder around the bundle is there but the disk isn't, the machine counts as
            // deleted and needs no further search. If that folder is missing or its drive doesn't
            // answer, the file stays incomplete, and a later load may still find the machine.
            isComplete &= answers && OwnFiles::exists(drive);
            continue;
        }
        // Names are compared folded. If "Ubuntu" and "Ubuntu 2" are both listed, another "Ubuntu"
        // ends up as "Ubuntu 2 2".
        const auto isNamesake = [&](const VMMachineSpec& other) { return folded(other.name) == folded(machine.name); };
        while (std::ranges::any_of(state.machines, isNamesake)) machine.name += QStringLiteral(" 2");
        state.machines += machine;
        returned += machine.id;
    }
    for (const VMStackSpec& stack : earlier.stacks) {
        const auto returns = [&](const QUuid& machine) { return returned.contains(machine); };
        const bool isListed = std::ranges::find(state.stacks, stack.id, &VMStackSpec::id) != state.stacks.end();
        // A stack comes back only along with at least one of its machines; otherwise one that was
        // deleted since would reappear at each load.
        if (!isListed && std::ranges::any_of(stack.machineIDs, returns)) state.stacks += stack;
    }
    return isComplete;
}

VMStore::PersistedState VMStore::load() {
    const std::lock_guard lock(m_fileLock);
    // An empty state without a hash. It remains if reading throws, and isFileUnread() then knows
    // that the file there was never taken in.
    m_known = Known();
    m_ownPath = m_path;
    m_document = {};
    m_loadProblem.reset();
    try {
        removeDrafts(m_path);
        if (hasFile(m_path)) {
            const QByteArray bytes = OwnFiles::read(m_path);
            // The hash is of the bytes on the disk, not of those with new identifiers, since
            // isFileUnread() compares it with the file.
            m_known = Known{readInventory(bytes, m_document), qHash(bytes)};
        }
    } catch (const Json::Error& error) {
        m_loadProblem = m_path + QStringLiteral(": ") + error.text(); // for whoever has a backup of it
    } catch (const Platform::Error& error) {
        m_loadProblem = error.text();
    }
    m_unreadParts = m_document.problems();
    // A copy, so that m_known goes on describing the file alone. After a load problem nothing is
    // added to it: the state stays empty, and save() can leave the unread file where it is.
    PersistedState state = m_known->state;
    if (!m_loadProblem)
        for (const QFileInfo& inventory : movedAside(QFileInfo(m_path).dir())) giveBack(inventory.filePath(), state);
    return state;
}

// True if the file holds what was neither loaded nor saved here: it turned up where none was,
// couldn't be read, or has changed since. Callers hold m_fileLock.
bool VMStore::isFileUnread() const {
    if (!m_known || !hasFile(m_ownPath)) return false;
    return !m_known->fileHash || qHash(OwnFiles::read(m_ownPath)) != m_known->fileHash;
}

bool VMStore::keepsDamagedFile() const {
    // giveBack() adds to its argument, so it works on a copy that is dropped afterwards.
    PersistedState state = m_known ? m_known->state : PersistedState();
    const auto isComplete = [&](const QFileInfo& inventory) { return giveBack(inventory.filePath(), state); };
    return !std::ranges::all_of(movedAside(QFileInfo(m_path).dir()), isComplete);
}

void VMStore::save(const PersistedState& state) {
    PersistedState stored = state;
    for (VMMachineSpec& machine : stored.machines) machine.forgetUsedPassword();

    const std::lock_guard lock(m_fileLock);
    // yieldToRestored() does more than answer: for a readable file it also changes m_ownPath, and
    // the write below goes there. Only an unreadable file counts as damaged.
    const bool isUnread = isFileUnread(), isDamaged = isUnread && !yieldToRestored();
    // Who only starts the program and quits leaves it to the next start.
    if (isUnread && state == m_known->state && state.machines.isEmpty()) return;
    Files::makePrivateFolder(QFileInfo(m_path).path());
    // Before the replacement, and if the renaming throws, nothing is written over the file.
    if (isDamaged) keepDamagedFile();
    const QByteArray bytes = m_document.write(stored);
    OwnFiles::replace(m_ownPath, bytes, Files::privateFile);
    // The state as it was given, not the stored copy without used passwords: the comparison above
    // is with what callers pass.
    m_known = Known{state, qHash(bytes)};
}

// Needs m_fileLock and an unread file. The content is read only as a test, and the next load()
// takes it in. Failures other than Json::Error go on to the caller, so a file that can't be
// reached isn't mistaken for a damaged one.
bool VMStore::yieldToRestored() {
    try {
        Json::StoredDocument document;
        readInventory(OwnFiles::read(m_ownPath), document);
    } catch (const Json::Error&) {
        return false;
    }
    m_ownPath = nameAside(m_path, QStringLiteral("replaced"));
    report(&VMStore::onRestored);
    return true;
}

void VMStore::lookForRestored() {
    m_queue.async([this] {
        try {
            // The lock ends with this lambda, because save() takes the same mutex, which can't be
            // locked twice by one thread.
            const auto isRestored = [this] {
                const std::lock_guard lock(m_fileLock);
                return isFileUnread() && yieldToRestored();
            };
            if (isRestored() && !m_known->state.machines.isEmpty()) save(m_known->state);
        } catch (const Platform::Error&) { // the next save tells of it
        }
    });
}

void VMStore::keepDamagedFile() {
    const QString kept = nameAside(m_path, QStringLiteral("damaged"));
    OwnFiles::File file(m_ownPath);
    if (!file.rename(kept)) throw Files::Error(file);
    report(&VMStore::onDamagedFileKept, kept);
}

void VMStore::persist(PersistedState state) {
    {
        const std::lock_guard lock(m_pendingLock);
        m_pending = std::move(state);
        // A new state may report its failure again; mere retries of an old one stay silent.
        m_isPendingReported = false;
    }
    // A running timer isn't restarted, so a steady stream of changes can't put the write off for
    // ever.
    if (!m_timer.isActive()) m_timer.start();
}

QCoro::Task<bool> VMStore::written() {
    m_timer.stop();
    co_return co_await m_queue.run([this] { return writePending(); });
}

bool VMStore::flush() {
    m_timer.stop();
    bool isWritten = false;
    m_queue.sync([&] { isWritten = writePending(); });
    return isWritten;
}

bool VMStore::writePending() {
    std::optional<PersistedState> state;
    {
        const std::lock_guard lock(m_pendingLock);
        // Taken out under the lock and saved without it, so persist() needn't wait for the disk.
        state = std::exchange(m_pending, {});
    }
    // A failed state is put back below, so nothing pending means that no write is outstanding.
    if (!state) return true;
    try {
        save(*state);
        wasTried(true);
        return true;
    } catch (const std::exception& error) {
        wasTried(false);
        const std::lock_guard lock(m_pendingLock);
        if (!std::exchange(m_isPendingReported, true)) report(&VMStore::onSaveFailed, errorText(error));
        // Only if no newer state has come in meanwhile, which the old one would otherwise
        // displace.
        if (!m_pending) m_pending = std::move(state);
        return false;
    }
}

// Called on the queue, while the timer and isUnsaved belong to the main thread. A retry that fires
// after a success finds nothing pending and ends.
void VMStore::wasTried(bool isWritten) {
    onMainThread([this, alive = m_lifetime.token(), isWritten] {
        if (!alive) return;
        isUnsaved = !isWritten;
        if (!isWritten) m_retryTimer.start(); // the disk may have room again by then, and at the latest on quitting
    });
}

QString VMStore::keychainService() { return vexoIdentifier(QStringLiteral("vexovm")); }

QString VMStore::keychainAccount(const VexoAIConfig& config) {
    // Host and port only: a user name or password in the address stays out of the account's name,
    // and endpoints that differ just in their path share a key.
    const auto server = [](const QString& address) { return QUrl(address).adjusted(QUrl::RemoveUserInfo).authority(); };
    const QString account = QStringLiteral("ai.") + rawValue(config.provider), chosen = server(config.endpointURL);
    return chosen == server(defaultEndpoint(config.provider)) ? account : account + u'.' + chosen;
}

void VMStore::saveAIAPIKey(const QString& key, const VexoAIConfig& config) {
    const QString trimmed = key.trimmed();
    if (trimmed.isEmpty())
        deleteAIAPIKey(config);
    else
        VexoKeychainStore::save(trimmed, keychainService(), keychainAccount(config));
}

std::optional<QString> VMStore::loadAIAPIKey(const VexoAIConfig& config) {
    const QString key = VexoKeychainStore::load(keychainService(), keychainAccount(config)).value_or(QString()).trimmed();
    return key.isEmpty() ? std::nullopt : std::optional(key);
}

void VMStore::deleteAIAPIKey(const VexoAIConfig& config) {
    // Thrown so that nobody takes the key for gone while the keyring may still have it. Saving a
    // blank key can therefore fail in this way too.
    if (!VexoKeychainStore::remove(keychainService(), keychainAccount(config)))
        throw VexoKeychainError(vexoText("The desktop's keyring did not remove the AI API key.",
                                         "Masaüstü anahtarlığı AI API anahtarını silmedi."));
}

bool VMStore::hasSavedAIAPIKey(const VexoAIConfig& config) {
    return VexoKeychainStore::exists(keychainService(), keychainAccount(config));
}

#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Hash.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Guests/Bridge/FolderZip.h"
#include "VexoVMCore/Guests/DroppedFiles.h"
#include <QStandardPaths>
#include <fcntl.h>

using namespace Qt::StringLiterals;

// The queues end with the program: nobody can fetch the copies of an earlier run.
static bool sweepStagedItems(const QString& stagingRoot) {
    bool isClean = true;
    for (const QFileInfo& folder : QDir(stagingRoot).entryInfoList(QDir::Dirs | QDir::NoSymLinks))
        if (!QUuid::fromString(folder.fileName()).isNull())
            isClean &= FileTree::remove({AT_FDCWD, QFile::encodeName(folder.filePath())});
    return isClean;
}

VMGuestDropBridgeServer::VMGuestDropBridgeServer(const QString& stagingRoot, const QString& downloadsRoot)
    : m_stagingRoot(stagingRoot.isEmpty() ? DroppedFiles::stagingFolder() : stagingRoot)
    , m_downloadsRoot(downloadsRoot.isEmpty() ? QStandardPaths::writableLocation(QStandardPaths::DownloadLocation)
                                              : downloadsRoot)
    , m_tokens(m_stagingRoot + u"/vm-tokens.json"_s) {
    const auto tell = [this, alive = lifetime()] {
        if (alive && onLeftovers) onLeftovers(m_stagingRoot);
    };
    m_stagingSwept = Platform::inBackground([tell, root = m_stagingRoot] {
        if (!sweepStagedItems(root)) Platform::onMainThread(tell);
    });
}

static std::optional<Platform::Http::Reply> wordedForGuests(const Platform::Http::Refusal& refusal) {
    using enum Platform::Http::Refusal::Kind;
    // What breaks off, as when a guest is paused, comes again. An answer would be the last word on it.
    if (refusal.kind == headCutOff || refusal.kind == bodyCutOff) return {};
    return Platform::Http::Reply::text(refusal.status(),
                                       refusal.kind == bodyTooLarge ? u"File too large"_s : refusal.text());
}

quint16 VMGuestDropBridgeServer::startIfNeeded(quint16 preferredPort) {
    QList<quint16> ports{preferredPort};
    // Agents that were installed meanwhile begin with the port that was had instead of the preferred one.
    if (m_lastPort) ports << m_lastPort;
    for (quint16 port = usualPort; preferredPort == usualPort && port <= lastPort; ++port) ports << port;
    for (const quint16 port : ports << 0) {
        if (m_server) break;
        try {
            m_server = std::make_unique<Platform::Http::Server>(
                [this](Request request) { return routeRequest(std::move(request)); },
                Platform::Http::Server::Options{
                    .port = port, .accept = Platform::Accept::everyoneAndGuests, .refusal = wordedForGuests});
            m_lastPort = m_server->port();
        } catch (const Platform::Error&) {
            // taken: the next one
        }
    }
    return listeningPort();
}

QString VMGuestDropBridgeServer::token(const QUuid& vmID, const QString& vmName) {
    m_guests[vmID].name = vmName;
    return m_tokens.of(vmID);
}

QString VMGuestDropBridgeServer::receivedFolderName(const QString& vmName) {
    return u"VexoVM-From-"_s + VMManagerService::sanitizeBundleSlug(vmName);
}

bool VMGuestDropBridgeServer::isAgentConnected(const QUuid& vmID, double withinSeconds) const {
    const QElapsedTimer since = m_guests.value(vmID).sinceLastRequest;
    return since.isValid() && double(since.elapsed()) <= withinSeconds * 1000;
}

QSet<QUuid> VMGuestDropBridgeServer::connectedVMIDs(double withinSeconds) const {
    QSet<QUuid> connected;
    for (const QUuid& vmID : m_guests.keys())
        if (isAgentConnected(vmID, withinSeconds)) connected << vmID;
    return connected;
}

void VMGuestDropBridgeServer::forgetAgent(const QUuid& vmID) {
    if (m_guests.contains(vmID)) m_guests[vmID].sinceLastRequest.invalidate();
}

// A folder that a guest shares may change while it is packed.
static void packFolder(const QString& path, const QString& name, const QString& archive) {
    const DroppedFiles::Workplace workplace(QFileInfo(archive).path());
    DroppedFiles::copy(path, workplace.path(u"folder"_s), FileTree::Content::linked);
    FolderZip::pack(workplace.path(u"folder"_s), name, archive);
}

static QList<VMDroppedItemRecord> stageItems(const QStringList& paths, const QString& folder) {
    using namespace DroppedFiles;
    Platform::Files::makePrivateFolder(folder);
    QList<VMDroppedItemRecord> items;
    auto discard = qScopeGuard([&] {
        for (const VMDroppedItemRecord& item : items) QFile::remove(item.stagedPath);
    });
    for (const QString& path : paths) {
        if (!Platform::isThere(path)) continue;
        const bool isFolder = QFileInfo(path).isDir();
        const QString id = QUuid::createUuid().toString(QUuid::WithoutBraces);
        const QString name = sanitizeFilename(path), ending = isFolder ? u".zip"_s : QString();
        const QString staged = folder + u'/' + Platform::fittingName(id + u'-' + name, ending);
        items.append({id, Platform::fittingName(name, ending), 0, isFolder, staged});
        isFolder ? packFolder(path, name, staged) : copy(path, staged);
        items.last().sizeBytes = QFileInfo(staged).size();
    }
    discard.dismiss();
    return items;
}

QCoro::Task<QList<VMDroppedItemRecord>> VMGuestDropBridgeServer::enqueueFiles(QStringList paths, QUuid vmID,
                                                                              QString vmName) {
    token(vmID, vmName);
    const QString folder = m_stagingRoot + u'/' + vmID.toString(QUuid::WithoutBraces).toUpper();
    co_await Platform::BackgroundWork<void>(m_stagingSwept);
    const auto items = co_await Platform::inBackground(stageItems, paths, folder);
    m_guests[vmID].pending += items;
    co_return items;
}

void VMGuestDropBridgeServer::withdraw(const QUuid& vmID, const QList<VMDroppedItemRecord>& items) {
    QStringList copies;
    m_guests[vmID].pending.removeIf([&](const VMDroppedItemRecord& item) {
        if (!items.contains(item)) return false;
        copies << item.stagedPath;
        return true;
    });
    Platform::inBackground([copies] {
        for (const QString& copy : copies) QFile::remove(copy);
    });
}

void VMGuestDropBridgeServer::updateHostClipboard(const QString& text) {
    const QByteArray bytes = text.toUtf8();
    if (bytes.size() > longestClipboardText || (bytes.isEmpty() && !m_isHostsText)) return;
    m_isHostsText = !bytes.isEmpty();
    m_clipboardText = text;
    m_clipboardRev = Platform::Security::Sha256::hex(bytes);
}

#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Hash.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Guests/Bridge/FolderZip.h"
#include "VexoVMCore/Guests/DroppedFiles.h"
#include <QStandardPaths>

using namespace Qt::StringLiterals;

// The queues end with the program: nobody can fetch the copies of an earlier run.
static void sweepStagedItems(const QString& stagingRoot) {
    for (const QFileInfo& folder : QDir(stagingRoot).entryInfoList(QDir::Dirs | QDir::NoSymLinks))
        if (!QUuid::fromString(folder.fileName()).isNull()) QDir(folder.filePath()).removeRecursively();
}

VMGuestDropBridgeServer::VMGuestDropBridgeServer(const QString& stagingRoot, const QString& downloadsRoot)
    : m_stagingRoot(stagingRoot.isEmpty() ? Platform::Files::applicationSupport() + u"/PellandOn/VexoVM/DropStaging"_s
                                          : stagingRoot)
    , m_downloadsRoot(downloadsRoot.isEmpty() ? QStandardPaths::writableLocation(QStandardPaths::DownloadLocation)
                                              : downloadsRoot)
    , m_stagingSwept(Platform::inBackground(sweepStagedItems, m_stagingRoot))
    , m_tokens(m_stagingRoot + u"/vm-tokens.json"_s) {}

static std::optional<Platform::Http::Reply> wordedForGuests(const Platform::Http::Refusal& refusal) {
    using enum Platform::Http::Refusal::Kind;
    if (refusal.kind == headCutOff) return {};
    return Platform::Http::Reply::text(refusal.status(),
                                       refusal.kind == bodyTooLarge ? u"File too large"_s : refusal.text());
}

quint16 VMGuestDropBridgeServer::startIfNeeded(quint16 preferredPort) {
    // Agents that were installed meanwhile know only the port that was had instead of the preferred one.
    for (const quint16 port : {preferredPort, m_lastPort, quint16(0)}) {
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

static QList<VMDroppedItemRecord> stageItems(const QStringList& paths, const QString& folder) {
    using namespace DroppedFiles;
    Platform::Files::makePrivateFolder(folder);
    QList<VMDroppedItemRecord> items;
    auto discard = qScopeGuard([&] {
        for (const VMDroppedItemRecord& item : items) QFile::remove(item.stagedPath);
    });
    for (const QString& path : paths) {
        if (!QFileInfo::exists(path)) continue;
        const bool isFolder = QFileInfo(path).isDir();
        const QString id = QUuid::createUuid().toString(QUuid::WithoutBraces);
        const QString name = sanitizeFilename(path), ending = isFolder ? u".zip"_s : QString();
        const QString staged = folder + u'/' + fitted(id + u'-' + name, ending);
        items.append({id, fitted(name, ending), 0, isFolder, staged});
        isFolder ? FolderZip::pack(path, name, staged) : copy(path, staged);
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

void VMGuestDropBridgeServer::updateHostClipboard(const QString& text) {
    const QByteArray bytes = text.toUtf8();
    if (bytes.size() > longestClipboardText) return;
    m_clipboardText = text;
    m_clipboardRev = Platform::Security::Sha256::hex(bytes);
}

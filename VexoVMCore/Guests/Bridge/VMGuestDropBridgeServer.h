#pragma once
#include "Platform/Network/HttpServer.h"
#include "VexoVMCore/Guests/Bridge/BridgeTokens.h"
#include "VexoVMCore/Guests/Bridge/VMDroppedItemRecord.h"
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QSet>

// Exchanges files and clipboard texts with the agents and browsers inside guests, over HTTP. The token of a request
// says which machine it speaks for. Used on the main thread, where its callbacks run too.
class VMGuestDropBridgeServer : public Platform::TaskOwner {
public:
    // Where the usual port is taken, perhaps by another user's studio, one of the next is had, and agents look there.
    static constexpr quint16 usualPort = 49280, lastPort = 49287;
    static constexpr qint64 largestUpload = 256 << 20, largestUnpacked = 16 * largestUpload;
    static constexpr int uploadsAtOnce = 4;                      // of one machine
    static constexpr qsizetype longestClipboardText = 256 << 10; // in UTF-8
    static constexpr double presenceSeconds = 12;                // an agent asks every second or two

    // Empty: the application's own folder, and the user's downloads.
    explicit VMGuestDropBridgeServer(const QString& stagingRoot = {}, const QString& downloadsRoot = {});

    std::function<void(const QUuid& vmID, bool connected)> onAgentPresenceChanged;
    std::function<void(const QUuid& vmID, const QString& path)> onFileReceivedFromGuest;
    // What stays in the guest, once for each reason; an empty one for what is too large.
    std::function<void(const QUuid& vmID, const QString& file, const QString& reason)> onUploadFailed;
    // What never gets into the guest. Its copy goes.
    std::function<void(const QUuid& vmID, const VMDroppedItemRecord& item, const QString& reason)> onItemRefused;
    std::function<bool(const QUuid& vmID, const QString& text)> onGuestClipboardReceived; // false: it isn't taken
    std::function<void(const QString& folder)> onLeftovers; // of earlier runs, which can't be removed
    // The running machine whose connections come from there. Only that machine's token is worth anything to them.
    std::function<std::optional<QUuid>(const QHostAddress& peer)> machineAt;
    // The machine's agent is another one's: its disk is a copy.
    std::function<void(const QUuid& vmID)> onForeignAgent;
    // Asked each time before a guest gets the shared text, or gives one.
    std::function<bool(const QUuid& vmID)> sharesClipboard;

    // The port, which is another one where the preferred one is taken; 0 when there is none.
    quint16 startIfNeeded(quint16 preferredPort = usualPort);
    void stop() { m_server.reset(); }
    bool isListening() const { return m_server != nullptr; }
    quint16 listeningPort() const { return m_server ? m_server->port() : 0; }

    // The name is the one under which the machine's files are received from now on.
    QString token(const QUuid& vmID, const QString& vmName);
    static QString receivedFolderName(const QString& vmName);
    QString receivedFolder(const QString& vmName) const { return m_downloadsRoot + u'/' + receivedFolderName(vmName); }

    bool isAgentConnected(const QUuid& vmID, double withinSeconds = presenceSeconds) const;
    QSet<QUuid> connectedVMIDs(double withinSeconds = presenceSeconds) const;
    void forgetAgent(const QUuid& vmID); // its machine has stopped, or a new one is to take its place

    // Keeps copies for the guest to fetch: of all that exist, or of none.
    QCoro::Task<QList<VMDroppedItemRecord>> enqueueFiles(QStringList paths, QUuid vmID, QString vmName);
    void withdraw(const QUuid& vmID, const QList<VMDroppedItemRecord>& items); // what the guest hasn't fetched so far
    QList<VMDroppedItemRecord> pendingItems(const QUuid& vmID) const { return m_guests.value(vmID).pending; }

    void updateHostClipboard(const QString& text); // an empty one takes back what the host had before

private:
    using Request = Platform::Http::ServerRequest;
    using Reply = Platform::Http::Reply;

    struct Guest {
        QString name = QStringLiteral("VM");
        QElapsedTimer sinceLastRequest;
        QList<VMDroppedItemRecord> pending;
        int uploads = 0;
        QSet<QString> whatStays; // files and reasons of which the owner has been told
    };

    // Routes.cpp
    QCoro::Task<Reply> routeRequest(Request request);
    Reply prove(const QUuid& caller, const Request& request);
    Reply refuseForeignAgent(const QUuid& caller) const;
    Reply readClipboard(const QUuid& vmID, const QString& since) const;
    QCoro::Task<Reply> writeClipboard(QUuid vmID, Request request);
    Reply download(const QUuid& vmID, const QString& itemID) const;
    QCoro::Task<Reply> acknowledge(QUuid vmID, QString itemID);
    QCoro::Task<Reply> refuse(QUuid vmID, QString itemID, Request request);
    void tellWhatStays(const QUuid& vmID, const QString& file, const QString& reason);
    QCoro::Task<QString> receive(QUuid vmID, Request request, QString name, bool unpacks);
    QCoro::Task<Reply> upload(QUuid vmID, Request request);

    const QString m_stagingRoot, m_downloadsRoot;
    QFuture<void> m_stagingSwept;
    BridgeTokens m_tokens;
    QHash<QUuid, Guest> m_guests;
    QString m_clipboardText, m_clipboardRev;
    bool m_isHostsText = false;      // and no guest's
    QDeadlineTimer m_clipboardPause; // each new text takes the desktop a moment, in which no window moves
    quint16 m_lastPort = 0;
    std::unique_ptr<Platform::Http::Server> m_server;
};

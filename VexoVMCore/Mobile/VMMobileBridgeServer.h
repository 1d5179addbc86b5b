#pragma once
#include "Platform/Network/HttpServer.h"
#include "Platform/Network/ServiceAnnouncement.h"
#include "VexoVMCore/Mobile/MobileBridgeStatus.h"
#include "VexoVMCore/Mobile/MobileDeviceList.h"
#include "VexoVMCore/Mobile/MobilePairingPIN.h"
#include "VexoVMCore/Mobile/VMMobileBridgeHandlers.h"

// The host's end of the phones' remote control: it listens on the local network, pairs a phone that knows the PIN, and
// passes the requests of paired ones to its handlers. Belongs to the main thread.
class VMMobileBridgeServer : public Platform::TaskOwner {
public:
    static inline const QString bonjourServiceType = QStringLiteral("_vexovm-mobile._tcp");
    static constexpr qint64 maxDropUploadBytes = 100 << 20;

    VMMobileBridgeServer(QString hostName, QString appVersion, const QString& storageDirectory);

    const QString hostName, appVersion;
    std::optional<VMMobileBridgeHandlers> handlers;
    std::function<void(const MobileBridgeStatus&)> onStatusChanged;

    // On any free port when that one can't be had. Returns the port, or 0 with the reason in the status.
    quint16 start(quint16 preferredPort, bool advertiseBonjour);
    void stop();
    void moveTo(quint16 port); // once that is free; phones that know the old one still reach it until the bridge stops
    bool isAnnouncementPending() const;
    MobileBridgeStatus currentStatus() const;

    QString rotatePairingPIN(); // throws without random bytes, and nobody can pair then
    void renewPairingPIN(const QDateTime& now = QDateTime::currentDateTimeUtc()); // one that has expired
    QCoro::Task<> followDeviceFile(); // where somebody has changed it by hand
    // The token stops working at once. They throw when that couldn't be saved.
    QCoro::Task<> revokeDevice(QUuid id);
    QCoro::Task<> revokeAllDevices();

private:
    using Request = Platform::Http::ServerRequest;
    using Reply = Platform::Http::Reply;

    std::unique_ptr<Platform::Http::Server> listen(quint16 port);
    void announce();
    void replacePIN();
    void publishStatus() const;
    void recordActivity(const QString& summary);

    // FrontEnd.cpp: what strangers may ask, and who is none.
    static Reply refuse(const Platform::Http::Refusal& refusal);
    QCoro::Task<Reply> answer(Request request);
    QCoro::Task<Reply> handlePairRequest(Request request);
    MobilePairedDevice authenticateBearer(const Request& request); // throws MobileRejection

    // Routes.cpp: what paired devices may ask.
    QCoro::Task<Reply> routeAuthenticatedRequest(Request request);
    QCoro::Task<Reply> routeToMachine(Request request, QUuid id, QByteArray route);
    QCoro::Task<Reply> sendScreen(Request request, QUuid id);
    QCoro::Task<Reply> receiveDrop(Request request, QUuid id);
    QCoro::Task<> stage(Request request, QString file);
    template<class T> QCoro::Task<T> readCommand(Request request, QString whenInvalid);
    void recordActivity(const Request& request, const QString& what);

    const QString m_dropStagingDirectory;
    std::optional<QFuture<void>> m_stagingSwept;
    MobileDeviceList m_devices;
    MobilePairingPIN m_pin;
    std::optional<QString> m_lastActivitySummary, m_lastError;
    std::unique_ptr<Platform::Http::Server> m_listener, m_formerListener;
    std::optional<Platform::ServiceAnnouncement> m_announcement;
};

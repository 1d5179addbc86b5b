#pragma once
#include "VexoVMCore/Forwarding/GuestTarget.h"
#include "VexoVMCore/Gateway/VMGatewayRoute.h"
#include <QMap>

// Leads http://[PORT.]SLUG.vexovm.localhost to the guests' web servers. The first request of a connection picks the
// guest, and every byte passes unchanged. Any other name of this computer gets a list of the machines, and so does a
// machine's that nobody has or that is off, with a status that scripts take for a failure. Belongs to the main thread.
class LocalDomainGatewayEngine {
public:
    explicit LocalDomainGatewayEngine(GuestReach reach);

    // On this host only, in place of the port before; 0 takes a free one. Throws Platform::Error, and is then stopped.
    void start(quint16 port);
    void stop(); // connections that are open stay so
    bool isListening() const { return m_relay != nullptr; }
    quint16 activePort() const; // that of the last start, also after a stop; 0 before the first

    void updateRoutes(const QList<VMGatewayRoute>& routes); // of two with one slug the later

    static QString hostName(const QString& slug);
    static QString gatewayURL(const QString& slug, quint16 gatewayPort, std::optional<quint16> guestPort = {});

    using Routes = QMap<QString, VMGatewayRoute>; // by their slugs in lower case
    struct ResolvedTarget {
        VMGatewayRoute route;
        quint16 port = 0;
        bool operator==(const ResolvedTarget&) const = default;
    };
    static std::optional<QString> extractHostHeader(QByteArrayView request);
    static std::optional<ResolvedTarget> resolveTarget(const QString& hostHeader, const Routes& routes);

private:
    struct Router;
    const std::shared_ptr<Router> m_router;
    std::unique_ptr<Platform::TcpRelay> m_relay;
};

#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Gateway/LocalDomainGatewayEngine.h"

// Guests' web servers under names of their own. It follows the settings and the machines by itself.
class VMStudioGateway : public VMStudioCapability {
public:
    explicit VMStudioGateway(VMStudioViewModel& studio);

    Platform::Published<bool> isLocalGatewayListening;
    std::optional<QString> problem() const; // why it doesn't listen, though it is switched on

    quint16 port() const;
    QString hostName(const QUuid& id) const;
    QString address(const VMMachineSpec& machine, std::optional<quint16> guestPort = {}) const;

    Operation setPort(QString typed);
    Operation openIndex(); // switches the gateway on for it
    Operation openLocalGatewayURL(QUuid id, std::optional<quint16> guestPort = {});
    Operation openLocalGatewayOrGuide(QUuid id, std::optional<quint16> guestPort = {}); // offers to boot the machine
    bool leadsToWebServer(const VMPortForwardRule& rule) const { return !webScheme(rule).isEmpty(); }
    Operation openForwardedPort(VMPortForwardRule rule);

private:
    QString slug(const QUuid& id) const;
    QString webScheme(const VMPortForwardRule& rule) const;
    void configureLocalDomainGateway();
    void refreshLocalGatewayRoutes();
    Outcome browse(const QString& address);

    LocalDomainGatewayEngine m_localGateway{Platform::GuestNetwork::reach};
    struct BindFailure {
        QString port, reason;
        bool operator==(const BindFailure&) const = default;
    };
    Platform::Published<std::optional<BindFailure>> m_bindFailure;
    std::optional<Platform::Observation> m_routing;
};

#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Identity/ServiceAddress.h"
#include "VexoKit/Identity/VexoIdentifier.h"

namespace GatewayAddress {

// The vendor's hosts have no address of their own yet.
QString defaultGatewayURL() { return QStringLiteral("https://api.pellandon.example"); }
QString defaultPortalURL() { return QStringLiteral("https://account.pellandon.example"); }

QString gatewayURLDefaultsKey() { return vexoIdentifier(QStringLiteral("creditsGatewayURL")); }

QString resolvedGatewayURL(const std::optional<QString>& override) {
    return ServiceAddress{"PELLANDON_API_URL", gatewayURLDefaultsKey(), defaultGatewayURL()}.resolved(override);
}

} // namespace GatewayAddress

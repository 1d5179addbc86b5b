#include "VexoKit/Account/GatewayAddress.h"
#include "Platform/Foundation/Preferences.h"
#include "VexoKit/Identity/VexoIdentifier.h"

namespace GatewayAddress {

// The vendor's hosts have no address of their own yet.
QString defaultGatewayURL() { return QStringLiteral("https://api.pellandon.example"); }
QString defaultPortalURL() { return QStringLiteral("https://account.pellandon.example"); }

QString gatewayURLDefaultsKey() { return vexoIdentifier(QStringLiteral("creditsGatewayURL")); }

QString resolvedGatewayURL(const std::optional<QString>& override) {
    const QString settled = Platform::Preferences::get<QString>(gatewayURLDefaultsKey()).value_or(QString());
    for (const QString& candidate :
         {override.value_or(QString()), qEnvironmentVariable("PELLANDON_API_URL"), settled}) {
        QString address = candidate.trimmed();
        if (address.isEmpty()) continue;
        while (address.endsWith(u'/')) address.chop(1);
        while (address.startsWith(u'/')) address.remove(0, 1);
        return address;
    }
    return defaultGatewayURL();
}

} // namespace GatewayAddress

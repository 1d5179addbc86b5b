#pragma once
#include <QString>
#include <optional>

// Where the credits gateway and its account portal are found.
namespace GatewayAddress {

QString defaultGatewayURL();
QString defaultPortalURL();
QString gatewayURLDefaultsKey(); // of the user's own choice among the preferences

// The gateway in force, without slashes at its ends: the one given here, else that of the environment
// (PELLANDON_API_URL), else that of the preferences, else the built-in one. Worked out anew at each call.
QString resolvedGatewayURL(const std::optional<QString>& override = {});

} // namespace GatewayAddress

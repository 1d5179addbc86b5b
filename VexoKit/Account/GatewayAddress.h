#pragma once
#include <QString>
#include <optional>

// Where the credits gateway and its account portal are found.
namespace GatewayAddress {

QString defaultGatewayURL();
QString defaultPortalURL();

// The gateway in force, without a slash at its end: the override given here, else the one of the environment
// (PELLANDON_API_URL), else the built-in address. Worked out anew at each call.
QString resolvedGatewayURL(const std::optional<QString>& override = {});

} // namespace GatewayAddress

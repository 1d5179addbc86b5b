#pragma once
#include "VexoKit/Texts/VexoLanguage.h"
#include <QString>
#include <QUrl>
#include <optional>

// Where the credits gateway and its account portal are found, and what this program is called there.
namespace GatewayAddress {

QString defaultGatewayURL();
QString defaultPortalURL();
QString portalHost();            // of the built-in portal, as texts name it
QString gatewayURLDefaultsKey(); // of the user's own choice among the preferences

// The gateway in force, without slashes at its ends: the one given here, else that of the environment
// (PELLANDON_API_URL), else that of the preferences, else the built-in one. Worked out anew at each call.
QString resolvedGatewayURL(const std::optional<QString>& override = {});

// Only http and https: what a server names is handed to the desktop, which would run a "file:" as readily.
std::optional<QUrl> webURL(const QString& text);
std::optional<QUrl> portalPage(const QString& portalBase, const QString& path);
std::optional<QUrl> topUpURL(const QString& portalBase, VexoLanguage language);
std::optional<QUrl> budgetsURL(const QString& portalBase, VexoLanguage language);

QString appName();
QString currentAppHeader(); // the value of X-Pelland-App
// The gateway knows the suite's desktop applications by this ending, whatever they run on.
QString desktopClient(const QString& name);

} // namespace GatewayAddress

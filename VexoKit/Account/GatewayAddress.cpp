/*
 * Works out where the gateway and its portal are and under what name this program speaks to them.
 * Links to portal pages are put together in portalPage and checked in webURL, so a base that makes
 * no usable web address yields none instead of a broken link. Nothing is kept between calls.
 */
#include "VexoKit/Account/GatewayAddress.h"
#include "VexoKit/Feedback/VexoFeedbackService.h"
#include "VexoKit/Identity/ServiceAddress.h"
#include "VexoKit/Identity/VexoIdentifier.h"

using namespace Qt::StringLiterals;

namespace GatewayAddress {

// The vendor's hosts have no address of their own yet.
QString defaultGatewayURL() { return u"https://api.pellandon.example"_s; }
QString defaultPortalURL() { return u"https://account.pellandon.example"_s; }
QString portalHost() { return QUrl(defaultPortalURL()).host(); }

QString gatewayURLDefaultsKey() { return vexoIdentifier(u"creditsGatewayURL"_s); }

QString resolvedGatewayURL(const std::optional<QString>& override) {
    return ServiceAddress{"PELLANDON_API_URL", gatewayURLDefaultsKey(), defaultGatewayURL()}.resolvedBase(override);
}

std::optional<QUrl> webURL(const QString& text) {
    // QUrl puts the scheme in lower case, so "HTTPS" passes too. A bare path such as "/kredi" has
    // no scheme and gives none.
    const QUrl url(text);
    const bool isWeb = url.scheme() == u"https" || url.scheme() == u"http";
    return url.isValid() && isWeb && !url.host().isEmpty() ? std::optional(url) : std::nullopt;
}

std::optional<QUrl> portalPage(const QString& portalBase, const QString& path) {
    // The path must bring its own leading slash: those at the ends of the base are cut, so that a
    // base ending in one does not lead to "//kredi".
    return webURL(ServiceAddress::withoutOuterSlashes(portalBase) + path);
}

std::optional<QUrl> topUpURL(const QString& portalBase, VexoLanguage language) {
    return portalPage(portalBase, language == VexoLanguage::tr ? u"/kredi"_s : u"/en/credits"_s);
}

std::optional<QUrl> budgetsURL(const QString& portalBase, VexoLanguage language) {
    return portalPage(portalBase, language == VexoLanguage::tr ? u"/kullanim"_s : u"/en/usage"_s);
}

QString appName() { return VexoFeedbackService::resolvedCurrentAppName(u"PellandOn"_s); }
QString currentAppHeader() { return desktopClient(appName() + u'/' + VexoAppVersion::current().shortVersion); }
QString desktopClient(const QString& name) { return name + u" macOS"_s; }

} // namespace GatewayAddress

/*
 * Signs the account in by one of three ways: through the browser, by a device code, or with a
 * pasted token. Each obtains or checks a token and then hands it to keepToken, the one place here
 * that saves it. The first two post to the gateway through postForSignIn and read the token from
 * its answer. A cancellation is heeded up to the moment of saving.
 */
#include "Platform/Desktop/Desktop.h"
#include "VexoKit/Account/GatewayAnswer.h"
#include "VexoKit/Account/SignIn/LoopbackRedirect.h"
#include "VexoKit/Account/SignIn/VexoPKCECrypto.h"
#include "VexoKit/Account/VexoCreditsAccountStore.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Texts/VexoText.h"
#include <QUrlQuery>

using namespace std::chrono_literals;
using namespace Qt::StringLiterals;
namespace Http = Platform::Http;

// Only the hash of the verifier goes into the address. The verifier itself follows with the code
// in redeemConnectCode, so a code that leaks on its way through the browser cannot be redeemed
// without it.
static QUrl connectURL(const QString& portalBase, const QString& redirect, const QString& verifier,
                       const QString& state) {
    auto url = GatewayAddress::portalPage(portalBase, u"/baglan"_s);
    if (!url) throw VexoCreditsError::invalidGatewayURL();
    url->setQuery(QUrlQuery{{u"redirect_uri"_s, redirect},
                            {u"code_challenge"_s, VexoPKCECrypto::sha256Base64URL(verifier)},
                            {u"code_challenge_method"_s, u"S256"_s},
                            {u"state"_s, state},
                            {u"client"_s, GatewayAddress::currentAppHeader()}});
    return *url;
}

// The arguments are taken by value because a coroutine may outlive what its caller passed.
QCoro::Task<Http::Response> VexoCreditsAccountManager::postForSignIn(QString path, QJsonObject body,
                                                                     std::stop_token cancellation) {
    Http::Request request = requestTo("POST", path, 15s, body);
    request.cancellation = std::move(cancellation);
    co_return co_await Http::send(std::move(request));
}

QCoro::Task<> VexoCreditsAccountManager::keepToken(QString token, std::stop_token cancellation) {
    // The last look at the cancellation: a token the gateway has already given out is dropped here
    // rather than saved after the person has given up.
    if (cancellation.stop_requested()) throw VexoCreditsError::signInCancelled();
    co_await saveToken(token);
}

// ------------------------------------------------------------------------------------------------ in the browser
QCoro::Task<QString> VexoCreditsAccountManager::startOneClickSignIn(VexoOneClickSignIn options) {
    // Fresh for each sign-in. The state has to come back with the redirect, the verifier is kept
    // for the exchange.
    const QString verifier = VexoPKCECrypto::randomBase64URL(32), state = VexoPKCECrypto::randomBase64URL(16);
    // The lambda refers to the verifier and the options, which live in this coroutine's frame and
    // outlast the redirect. The port has to be open first, as its number is part of the page's
    // address.
    LoopbackRedirect redirect(state,
                              [&](QString code) { return redeemConnectCode(code, verifier, options.cancellation); });
    const QUrl page = connectURL(options.portalBase, redirect.address(), verifier, state);
    // Comes before the browser is opened, and without a browser it is how the caller learns which
    // page to show.
    if (options.onConnectURLReady) options.onConnectURLReady(page);
    if (options.browser) openInBrowser(*options.browser, page);

    // A timeout of zero or less is raised to one second. When this returns, redeemConnectCode has
    // already saved the token.
    const QString token =
        co_await redirect.token(std::max<std::chrono::milliseconds>(options.timeout, 1s), options.cancellation);
    // Only after the saving, so that the shared store does not look for a token that is not there
    // yet.
    if (options.syncSharedStore) co_await VexoCreditsAccountStore::shared().tokenDidChange();
    co_return token;
}

QCoro::Task<QString> VexoCreditsAccountManager::redeemConnectCode(QString code, QString codeVerifier,
                                                                  std::stop_token cancellation) {
    const QJsonObject body{{u"code"_s, code}, {u"code_verifier"_s, codeVerifier}};
    const auto answer = co_await postForSignIn(u"/v1/connect/token"_s, body, cancellation);
    const QString token = GatewayAnswer::accessToken(answer);
    // Empty both for a refusal and for a success that brings no token; failure() tells the two
    // apart by the status.
    if (token.isEmpty()) throw GatewayAnswer::failure(answer);
    co_await keepToken(token, cancellation);
    co_return token;
}

// ------------------------------------------------------------------------------------------------ by device code
QCoro::Task<VexoDeviceSignInStart> VexoCreditsAccountManager::startDeviceSignIn(QString clientName,
                                                                                std::stop_token cancellation) {
    const QJsonObject body{{u"client"_s, GatewayAddress::desktopClient(clientName)}};
    const auto answer = co_await postForSignIn(u"/v1/device/code"_s, body, cancellation);
    // Checked before reading, so that a refusal is reported in the server's words and not as an
    // unreadable answer.
    if (!answer.ok()) throw GatewayAnswer::failure(answer);
    co_return GatewayAnswer::read<VexoDeviceSignInStart>(answer);
}

// Asks once and does not wait: the pace and the end of the polling are the caller's.
QCoro::Task<VexoDevicePollResult> VexoCreditsAccountManager::pollDeviceSignIn(QString deviceCode,
                                                                              std::stop_token cancellation) {
    using Kind = VexoDevicePollResult::Kind;
    const QJsonObject body{{u"device_code"_s, deviceCode}};
    const auto answer = co_await postForSignIn(u"/v1/device/token"_s, body, cancellation);
    if (const QString token = GatewayAnswer::accessToken(answer); !token.isEmpty()) {
        co_await keepToken(token, cancellation);
        co_return VexoDevicePollResult{Kind::approved, token};
    }
    // The device flow reports even "not yet" as an error, so the known codes are sorted out before
    // the answer counts as a failure. An invalid_grant is treated like an expired code; an unknown
    // word is thrown.
    const QString error = LenientJson::object(answer.body).value(u"error").toString();
    if (error == u"authorization_pending") co_return VexoDevicePollResult{Kind::pending};
    if (error == u"slow_down") co_return VexoDevicePollResult{Kind::slowDown};
    if (error == u"access_denied") co_return VexoDevicePollResult{Kind::denied};
    if (error == u"expired_token" || error == u"invalid_grant") co_return VexoDevicePollResult{Kind::expired};
    throw GatewayAnswer::failure(answer);
}

// ------------------------------------------------------------------------------------------------ pasted
QCoro::Task<> VexoCreditsAccountManager::redeemPastedToken(QString token, std::stop_token cancellation) {
    try {
        // The token is tried as an override before it is saved, so one that the gateway refuses
        // does not replace a working one. The profile itself is not used.
        co_await fetchProfile({.tokenOverride = token, .cancellation = cancellation});
    } catch (const VexoCreditsError& error) {
        // Only unauthorized speaks against the token. Other errors, such as a lost connection, go
        // on unchanged and do not blame what was pasted.
        if (error.kind != VexoCreditsError::Kind::unauthorized) throw;
        throw VexoCreditsError::signInFailed(vexoText("This connection code is not valid. Please copy it again.",
                                                      "Bu bağlantı kodu geçerli değil. Lütfen yeniden kopyalayın."));
    }
    co_await keepToken(token, cancellation);
}

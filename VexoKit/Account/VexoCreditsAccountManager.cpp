/*
 * Talks to the gateway on behalf of the saved account and keeps its token in a file. A call gets
 * its token from tokenFor, builds the request with requestTo, sends it through sendAuthorized,
 * which turns bad statuses into VexoCreditsError, and decodes the answer where it needs one. File
 * access goes through m_fileQueue, one job after another, and signOut depends on that order.
 */
#include "VexoKit/Account/VexoCreditsAccountManager.h"
#include "VexoKit/Account/GatewayAnswer.h"
#include <cmath>

using namespace std::chrono_literals;
using namespace Qt::StringLiterals;
namespace Http = Platform::Http;

namespace {

// Returns only successful answers. 401 is tested before the general failure, because the store
// drops the profile on Kind::unauthorized and keeps it on other errors.
QCoro::Task<Http::Response> sendAuthorized(Http::Request request, QString token, std::stop_token cancellation) {
    request.headers.insert("Authorization", "Bearer " + token.toUtf8());
    request.headers.insert("X-Pelland-App", GatewayAddress::currentAppHeader().toUtf8());
    request.cancellation = std::move(cancellation);
    const Http::Response answer = co_await Http::send(std::move(request));
    if (answer.status == 401) throw VexoCreditsError::unauthorized();
    if (!answer.ok()) throw GatewayAnswer::failure(answer);
    co_return answer;
}

// A blank name fails here, before any request is sent, with the text "HTTP 400: Missing app
// identifier."
QString budgetOwner(const QString& app) {
    if (app.trimmed().isEmpty()) throw VexoCreditsError::serverError(400, u"Missing app identifier."_s);
    return app.trimmed();
}

// The daily and monthly caps are always written: absent, zero and negative ones become null. The
// threshold is left out when absent. Caps of 5 a day, none a month and no threshold give {"app":
// ..., "daily_limit_credits": 5, "monthly_limit_credits": null}.
QJsonObject budgetBody(const QString& app, const VexoAppBudgetCaps& caps) {
    QJsonObject body{{u"app"_s, budgetOwner(app)}};
    const auto add = [&](const QString& key, std::optional<double> credits) {
        // JSON would write it as null, which lifts the cap.
        if (credits && !std::isfinite(*credits)) throw Json::Error(key, u"expected a finite number"_s);
        // An empty optional compares less than 0.0, so this one test covers both a missing cap and
        // one that is not positive.
        body.insert(key, credits > 0.0 ? QJsonValue(*credits) : QJsonValue());
    };
    add(u"daily_limit_credits"_s, caps.dailyLimitCredits);
    add(u"monthly_limit_credits"_s, caps.monthlyLimitCredits);
    if (caps.lowBalanceThresholdCredits) add(u"low_balance_threshold_credits"_s, caps.lowBalanceThresholdCredits);
    return body;
}

// Tries the answer itself as the record, then the object under "budget" or, without that key,
// under "app_budget". The first that decodes wins; if neither does, the result is empty and not an
// error.
std::optional<VexoAppBudgetStatus> budgetIn(const QJsonObject& answer) {
    const QJsonValue wrapped = answer.value(answer.contains(u"budget") ? u"budget"_s : u"app_budget"_s);
    for (const QJsonValue& candidate : {QJsonValue(answer), wrapped}) {
        try {
            return Json::decode<VexoAppBudgetStatus>(candidate);
        } catch (const Json::Error&) {
            // The caps are saved all the same.
        }
    }
    return {};
}

} // namespace

VexoCreditsAccountManager::VexoCreditsAccountManager(const VexoCreditsAccountOptions& options)
    : m_files(options.accountDirectory, options.legacyAccountDirectory)
    , m_gatewayURLOverride(options.gatewayURLOverride) {}

VexoCreditsAccountManager& VexoCreditsAccountManager::shared() {
    // Never deleted, so tasks still running at exit don't meet a destroyed manager.
    static auto* manager = new VexoCreditsAccountManager;
    return *manager;
}

// ------------------------------------------------------------------------------------------------ the token
QCoro::Task<std::optional<QString>> VexoCreditsAccountManager::savedToken() {
    // The gateway is resolved when the job is made, not when the queue reaches it, so a job stays
    // with the gateway that was in force at the call.
    co_return co_await m_fileQueue.run([this, gateway = gateway()] { return m_files.token(gateway); });
}

QCoro::Task<> VexoCreditsAccountManager::saveToken(QString token) {
    co_await m_fileQueue.run([this, gateway = gateway(), token] { m_files.saveToken(gateway, token); });
}

QCoro::Task<> VexoCreditsAccountManager::clearLocalToken() {
    co_await m_fileQueue.run([this, gateway = gateway()] { m_files.clearToken(gateway); });
}

// An override is returned without touching the file or looking at the cancellation. Otherwise a
// missing token throws notSignedIn, which the store shows as signed out and not as a failure.
QCoro::Task<QString> VexoCreditsAccountManager::tokenFor(VexoCreditsCall call) {
    if (call.tokenOverride) co_return *call.tokenOverride;
    const auto token = co_await savedToken();
    if (!token) throw VexoCreditsError::notSignedIn();
    // The file may hold another account's by now.
    if (call.cancellation.stop_requested()) throw VexoCreditsError::signInCancelled();
    co_return *token;
}

// ------------------------------------------------------------------------------------------------ the account
Http::Request VexoCreditsAccountManager::requestTo(const QByteArray& method, const QString& path,
                                                   std::chrono::seconds timeout,
                                                   const std::optional<QJsonObject>& body) const {
    const auto url = GatewayAddress::webURL(gateway() + path);
    if (!url) throw VexoCreditsError::invalidGatewayURL();
    Http::Request request{.url = *url, .method = method, .timeout = timeout, .maximumSize = 4 << 20};
    if (body) {
        request.headers.insert("Content-Type", "application/json");
        request.body = Json::write(*body, {.pretty = false});
    }
    return request;
}

QCoro::Task<VexoCreditAccountProfile> VexoCreditsAccountManager::fetchProfile(VexoCreditsCall call) {
    const QString token = co_await tokenFor(call);
    const auto answer = co_await sendAuthorized(requestTo("GET", u"/v1/me"_s, 12s), token, call.cancellation);
    co_return GatewayAnswer::read<VexoCreditAccountProfile>(answer);
}

QCoro::Task<VexoGatewayAIModelsResponse> VexoCreditsAccountManager::fetchAvailableAIProviders(VexoCreditsCall call) {
    const QString token = co_await tokenFor(call);
    const auto answer = co_await sendAuthorized(requestTo("GET", u"/v1/ai/models"_s, 12s), token, call.cancellation);
    co_return GatewayAnswer::read<VexoGatewayAIModelsResponse>(answer);
}

QCoro::Task<std::optional<VexoAppBudgetStatus>>
VexoCreditsAccountManager::saveAppBudget(QString app, VexoAppBudgetCaps caps, VexoCreditsCall call) {
    // The token is obtained first, so someone signed out hears of that before any complaint about
    // the caps or the name.
    const QString token = co_await tokenFor(call);
    const Http::Request request = requestTo("PUT", u"/v1/app-budgets"_s, 15s, budgetBody(app, caps));
    co_return budgetIn(LenientJson::object((co_await sendAuthorized(request, token, call.cancellation)).body));
}

QCoro::Task<> VexoCreditsAccountManager::deleteAppBudget(QString app, VexoCreditsCall call) {
    const QString token = co_await tokenFor(call);
    // Slashes, question marks and the like are encoded, so the name stays a single path segment:
    // "a/b c" becomes "a%2Fb%20c". The characters listed are left as they are.
    const QString segment = QString::fromLatin1(QUrl::toPercentEncoding(budgetOwner(app), "!$&'()*+,=:@"));
    co_await sendAuthorized(requestTo("DELETE", u"/v1/app-budgets/"_s + segment, 15s), token, call.cancellation);
}

QCoro::Task<> VexoCreditsAccountManager::signOut() {
    // The token goes before the gateway is asked: one that is saved during that wait belongs to a newer sign-in.
    auto reading = savedToken();
    // Both file jobs are queued before the first wait, the reading ahead of the clearing; the
    // other way round there would be no token left to send to the logout.
    auto clearing = clearLocalToken();
    try {
        if (const auto token = co_await reading)
            co_await sendAuthorized(requestTo("POST", u"/v1/logout"_s, 8s), *token, {});
    } catch (const Platform::Error&) {
        // Signing out works offline too.
    }
    // Awaited outside the try, so a failure to clear the file reaches the caller, while one to
    // read it or to reach the gateway does not.
    co_await clearing;
}

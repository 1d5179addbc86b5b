/*
 * Talks HTTP to a browser service on this computer. Apart from the health check, requests go
 * through call(), which reads the token afresh, sends it along and turns an error status into an
 * exception. The two methods at the end open a page for an agent id and release it afterwards; a
 * lookup lets its failures reach the caller, while opening a link reports them as false.
 */
#include "VexoKit/AI/Browser/VexoBrowserAutomationBridge.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/LenientJson.h"
#include "Platform/Network/Http.h"

using namespace std::chrono_literals;
using Bridge = VexoBrowserAutomationBridge;

static constexpr auto browserClientID = "vexolauncher";

Bridge::VexoBrowserAutomationBridge(quint16 port, const std::optional<QString>& baseDirectory)
    : m_port(port)
    , m_tokenFile(baseDirectory.value_or(Platform::Files::home() + "/.vexobrowser") + "/token") {}

Bridge& Bridge::shared() {
    // Never deleted, so it is still there while other static objects are destroyed at exit.
    static auto* bridge = new Bridge;
    return *bridge;
}

QUrl Bridge::address(const QString& path) const {
    return QUrl("http://127.0.0.1:" + QString::number(m_port) + (path.startsWith(u'/') ? "" : "/") + path);
}

QCoro::Task<std::optional<QString>> Bridge::readToken() const {
    QString token;
    try {
        token = QString::fromUtf8(co_await Platform::inBackground(Platform::Files::read, m_tokenFile)).trimmed();
    } catch (const Platform::Files::Error&) { // the browser has never run
    }
    // A text under 16 characters counts as no token, just like a missing file, so call() fails
    // before sending anything.
    co_return token.size() >= 16 ? std::optional(token) : std::nullopt;
}

QCoro::Task<Bridge::Health> Bridge::checkHealth() const {
    // This request carries no token and bypasses call(). The short timeout bounds the wait of
    // openExternalLink().
    const Platform::Http::Request request{.url = address("/api/health"), .timeout = 1500ms};
    try {
        const auto response = co_await Platform::Http::send(request);
        const QJsonObject answer = LenientJson::object(response.body);
        if (response.status == 200 && answer["ok"].toBool())
            co_return Health{true, LenientJson::firstText({answer["version"]})};
    } catch (const Platform::Http::Error&) { // which is the answer
    }
    co_return Health();
}

QCoro::Task<QJsonObject> Bridge::call(QString path, QByteArray method, std::optional<QJsonObject> body,
                                      std::chrono::milliseconds timeout) const {
    const auto token = co_await readToken();
    if (!token) throw VexoBrowserAutomationError(401, "VexoBrowser API token not found (~/.vexobrowser/token).");
    Platform::Http::Request request{
        .url = address(path),
        .method = method,
        .headers = {{"Authorization", "Bearer " + token->toUtf8()}, {"Content-Type", "application/json"}},
        .timeout = timeout};
    if (!request.url.isValid()) throw VexoBrowserAutomationError(400, "Invalid VexoBrowser endpoint path.");
    if (body && method != "GET") request.body = QJsonDocument(*body).toJson(QJsonDocument::Compact);
    const auto response = co_await Platform::Http::send(request);
    const QJsonObject answer = LenientJson::object(response.body);
    // The server's own "error" text is preferred; without one, a 503 reads "HTTP 503".
    if (!response.ok())
        throw VexoBrowserAutomationError(response.status,
                                         answer["error"].toString("HTTP " + QString::number(response.status)));
    co_return answer;
}

// The work is done by then, whatever comes of this.
QCoro::Task<> Bridge::release(QJsonObject body, std::chrono::seconds timeout) const {
    co_await Platform::Failure::of(call("/api/agent/release", "POST", body, timeout));
}

QCoro::Task<QString> Bridge::ephemeralWebLookup(QString url, QString agentId) const {
    const QJsonObject page{{"agentId", agentId}, {"url", url},     {"ephemeral", true},          {"snapshot", true},
                           {"tokenMode", "max"}, {"focus", false}, {"aiClient", browserClientID}};
    const QJsonObject opened = co_await call("/api/agent/open", "POST", page, 30s);
    // Set up only once the page is open, and run on every way out, even if the snapshot fails. The
    // release is spawned because a scope guard cannot await it; it takes its body by value, since
    // these locals may be gone before it ends.
    const auto released = atExit([&] {
        Platform::spawn(release({{"agentId", agentId}, {"deleteProfile", true}}, 30s));
    });
    // The reply to opening may already hold the snapshot, which saves the second request.
    if (const QString text = opened["snapshot"]["compactText"].toString(); !text.isEmpty()) co_return text;

    const QJsonObject wish{{"agentId", agentId}, {"format", "compact"}};
    const QJsonObject snapshot = co_await call("/api/agent/snapshot", "POST", wish, 30s);
    for (const char* key : {"compactText", "text"})
        if (const QString text = snapshot[key].toString(); !text.isEmpty()) co_return text;
    co_return QString("Loaded " + url + " via VexoBrowser.");
}

QCoro::Task<bool> Bridge::openExternalLink(QString url, QString agentId, bool bringToFront) const {
    // Asked first so that an absent browser is noticed within 1.5 seconds rather than the 8
    // allowed below.
    if (!(co_await checkHealth()).running) co_return false;
    const QJsonObject page{{"agentId", agentId}, {"url", url}, {"focus", bringToFront}, {"aiClient", browserClientID}};
    if (co_await Platform::Failure::of(call("/api/agent/open", "POST", page, 8s))) co_return false;
    const QJsonObject agent{{"agentId", agentId}};
    // Releases without asking for the profile to be deleted, and a failure here leaves the result
    // true because the page is already open.
    co_await release(agent, 4s);
    co_return true;
}

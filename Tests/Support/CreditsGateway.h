/*
 * Answers HTTP requests from state that a test reads and changes directly. Each request is parsed
 * and recorded in serve(), then answered by the test's own reply for its route, by api() for paths
 * under /v1/, or else by portal(). The two halves share state: a connect code given out by the
 * portal is redeemed at the token route, and a choice on the device page settles what the next
 * poll hears. Replies are sent from the event loop, so a test has to let it run while it waits.
 */
#pragma once
#include "Platform/Foundation/Tasks.h"
#include "Platform/Network/HttpServer.h"
#include "Tests/Support/Eventually.h"
#include <QCoroTimer>
#include <QCryptographicHash>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QUuid>

// Stands in for the credits gateway and its portal, on a free port. It writes its JSON by hand and uses none of the
// code that it tests. Routes are named by method and path.
//
//   CreditsGateway gateway;
//   VexoCreditsAccountManager manager({.accountDirectory = folder, .gatewayURLOverride = gateway.url()});
//   await(manager.saveToken(gateway.issueToken()));
//   gateway.answers["GET /v1/me"] = {.status = 500};
class CreditsGateway : public Platform::TaskOwner {
public:
    using Reply = Platform::Http::Reply;
    struct Request {
        QString route;
        QMap<QByteArray, QByteArray> headers; // with lower-case names
        QJsonObject body;
    };

    // What a test sets. A credit is 1000 micros.
    qint64 availableMicros = 12'400'000;
    QJsonObject profile;                // laid over what "GET /v1/me" says
    QMap<QString, QJsonObject> budgets; // by application
    QJsonArray providers{QJsonObject{{"id", "openai"},
                                     {"name", "OpenAI"},
                                     {"description", "General models"},
                                     {"status", "active"},
                                     {"price_multiplier", 1.2},
                                     {"hold_usd", 0.05},
                                     {"models", QJsonArray{"gpt-5-mini"}}}};
    QString deviceAnswer = "authorization_pending"; // the error for a poll; empty approves
    QString chatReply = "Hello from the gateway";   // costs one credit
    QMap<QString, Reply> answers;                   // in place of a route's own
    QSet<QString> held; // what a route answers is settled when the request comes, and sent once it is no longer in here

    QList<Request> requests;
    QMap<QString, QString> tokens; // the valid ones, with their owners

    QString url() const { return QString("http://127.0.0.1:%1").arg(m_server.port()); }
    // Each call adds another valid token, so one owner can have several. The insertion returns an
    // iterator, and its key is the new token.
    QString issueToken(const QString& email = "ada@example.org") {
        return tokens.insert("pln_" + QUuid::createUuid().toString(QUuid::Id128), email).key();
    }
    // The route must match whole, method included, as in "GET /v1/me". The result is a copy in
    // order of arrival and does not grow with later requests.
    QList<Request> requestsTo(const QString& route) const {
        QList<Request> found = requests;
        found.removeIf([&](const Request& request) { return request.route != route; });
        return found;
    }
    // Counts from the start of the gateway, not from this call: after two earlier requests, a test
    // that awaits one more has to pass 3.
    bool receives(const QString& route, int count = 1) {
        return eventually([&] { return requestsTo(route).size() >= count; });
    }
    // A page of the built-in portal, as this one serves it.
    QUrl portalPage(const QUrl& page) const {
        return url() + page.toString(QUrl::RemoveScheme | QUrl::RemoveAuthority);
    }

    static Reply json(int status, const QJsonObject& body) {
        return {status, "application/json", QJsonDocument(body).toJson(QJsonDocument::Compact)};
    }

private:
    using ServerRequest = Platform::Http::ServerRequest;

    // The request is taken by value because the coroutine still uses it after it has been
    // suspended.
    QCoro::Task<Reply> serve(ServerRequest incoming) {
        // A body that is not a JSON object, such as the empty one of a GET, gives an empty object,
        // whose fields then read as empty strings or false.
        const Request request{QString::fromLatin1(incoming.method) + ' ' + incoming.path, incoming.headers,
                              QJsonDocument::fromJson(co_await incoming.body(1 << 20)).object()};
        // Recorded before the reply is chosen and before any holding, so receives() also sees a
        // request whose answer is still held back.
        requests.append(request);
        // A reply set by the test replaces the route's whole handling, effects included: with one
        // for the chat route, no credit is deducted.
        const Reply reply = answers.contains(request.route)    ? answers[request.route]
                            : incoming.path.startsWith("/v1/") ? api(request)
                                                               : portal(incoming);
        while (held.contains(request.route)) co_await QCoro::sleepFor(std::chrono::milliseconds(5));
        co_return reply;
    }

    // ---------------------------------------------------------------------------------------------- the portal
    // Its links have the ids "approve" and "decline".
    Reply portal(const ServerRequest& request) {
        const auto value = [&](const QString& name) { return request.lastQueryValue(name).value_or(QString()); };
        const auto page = [](const QString& html) { return Reply{200, "text/html; charset=utf-8", html.toUtf8()}; };
        const auto choice = [&](const QString& what, const QString& approve, const QString& decline) {
            return page(
                QString("<h1>Connect %1?</h1><a id=approve href='%2'>Approve</a> <a id=decline href='%3'>Decline</a>")
                    .arg(what.toHtmlEscaped(), approve, decline));
        };
        // With any other challenge method this path falls through to the 404 below.
        if (request.path == "/baglan" && value("code_challenge_method") == "S256") {
            const QString code = QUuid::createUuid().toString(QUuid::Id128), back = value("redirect_uri");
            // Kept until the token route gets this code together with the verifier that hashes to
            // the challenge.
            m_challenges.insert(code, value("code_challenge"));
            return choice(value("client"), back + "?code=" + code + "&state=" + value("state"),
                          back + "?error=access_denied");
        }
        if (request.path == "/device")
            return choice(value("code"), "/device/answer", "/device/answer?error=access_denied");
        if (request.path != "/device/answer") return {.status = 404};
        // The approve link carries no error, so this stores an empty string and the next poll gets
        // a token; the decline link stores "access_denied". There is one answer for all device
        // codes.
        deviceAnswer = value("error");
        return page("<h1>Thank you</h1>");
    }

    // ---------------------------------------------------------------------------------------------- the gateway
    static Reply refusal(int status, const QJsonValue& error) { return json(status, {{"error", error}}); }
    Reply grant() { return json(200, {{"access_token", issueToken()}}); }

    Reply api(const Request& request) {
        if (request.route == "POST /v1/connect/token") {
            const QByteArray verifier = request.body["code_verifier"].toString().toUtf8();
            const QByteArray challenge = QCryptographicHash::hash(verifier, QCryptographicHash::Sha256)
                                             .toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
            // take() removes the code, so it can be tried only once, even if the verifier is
            // wrong. An unknown code gives an empty string, which never equals the 43 characters
            // of an encoded SHA-256 hash.
            return m_challenges.take(request.body["code"].toString()).toUtf8() == challenge
                       ? grant()
                       : refusal(400, "invalid_grant");
        }
        if (request.route == "POST /v1/device/code") {
            // The number goes up before it is used, so the first code is WDJB-1001.
            const QString code = QString("WDJB-%1").arg(1000 + ++m_deviceCodes);
            return json(200, {{"device_code", "device-" + code},
                              {"user_code", code},
                              {"verification_uri", url() + "/device"},
                              {"verification_uri_complete", url() + "/device?code=" + code},
                              {"expires_in", 600},
                              {"interval", 1}});
        }
        if (request.route == "POST /v1/device/token") {
            if (!request.body["device_code"].toString().startsWith("device-")) return refusal(400, "invalid_grant");
            return deviceAnswer.isEmpty() ? grant() : refusal(400, deviceAnswer);
        }
        // The routes above hand out tokens and so come before this check; all that follow need
        // one.
        const QByteArray authorization = request.headers.value("authorization");
        // 7 is the length of "Bearer ", which the next line checks. A shorter header gives an
        // empty token here.
        const QString token = QString::fromUtf8(authorization.mid(7));
        if (!authorization.startsWith("Bearer ") || !tokens.contains(token)) return refusal(401, "unauthorized");
        if (!request.headers.contains("x-pelland-app")) return refusal(400, "which application?");
        // The application is what stands before the first slash: "notes/1.2" gives "notes".
        return account(request, token, QString::fromUtf8(request.headers["x-pelland-app"]).section('/', 0, 0));
    }

    Reply account(const Request& request, const QString& token, const QString& app) {
        if (request.route == "GET /v1/me") {
            // The profile is inserted last, so its keys replace those computed here, the balance
            // and the budget among them.
            QJsonObject me{{"email", tokens[token]}, {"available_micros", availableMicros}, {"portal_url", url()}};
            if (budgets.contains(app)) me.insert("current_app_budget", budgets[app]);
            for (const QString& key : profile.keys()) me.insert(key, profile.value(key));
            return json(200, me);
        }
        if (request.route == "GET /v1/ai/models")
            return json(200, {{"credit_unit_micros", 1000}, {"providers", providers}, {"aliases", QJsonArray{"auto"}}});
        if (request.route == "PUT /v1/app-budgets") {
            // Creates the budget if there is none. The loop then overwrites only the keys that
            // were sent, so an "exceeded" set by the test outlasts a change that does not name it.
            QJsonObject& budget = budgets[request.body["app"].toString()];
            for (const QString& key : request.body.keys()) budget.insert(key, request.body[key]);
            return json(200, {{"budget", budget}});
        }
        // remove() returns how many entries went, so deleting a budget that does not exist gives
        // 404.
        if (const QString start = "DELETE /v1/app-budgets/"; request.route.startsWith(start))
            return {.status = budgets.remove(request.route.mid(start.size())) ? 204 : 404};
        if (request.route == "POST /v1/logout") {
            // From here on the same token gets 401.
            tokens.remove(token);
            return {.status = 204};
        }
        if (request.route == "POST /v1/ai/chat/completions") return chat(request.body["stream"].toBool(), app);
        return {.status = 404};
    }

    Reply chat(bool streamed, const QString& app) {
        // Checked before the wallet, so an application over its cap gets this refusal even when
        // the balance is zero as well. The flag is read from the stored budget; spending does not
        // set it.
        if (budgets.value(app).value("exceeded").toBool())
            return refusal(402, QJsonObject{{"code", "app_budget_exceeded"}, {"app", app}, {"message", "Cap reached"}});
        if (availableMicros <= 0) return refusal(402, QJsonObject{{"message", "Wallet is empty"}});
        // Deducted before the reply is built, so body and header both tell the balance after this
        // request: from 12400000 micros it falls to 12399000, and the header says 12399.
        availableMicros -= 1000;
        const QJsonObject message{{"role", "assistant"}, {"content", chatReply}};
        Reply reply = json(200, {{"choices", QJsonArray{QJsonObject{{streamed ? "delta" : "message", message}}}},
                                 {"pellandon_billing", QJsonObject{{"available_micros", availableMicros}}}});
        // Compact JSON has no line breaks, so the whole message fits in one "data:" event. This
        // replaces the entire reply, which is why the credits header is appended only afterwards.
        if (streamed) reply = {200, "text/event-stream", "data: " + reply.body + "\n\ndata: [DONE]\n\n"};
        reply.headers.append({"X-Pelland-Credits-Available", QByteArray::number(availableMicros / 1000)});
        return reply;
    }

    QMap<QString, QString> m_challenges; // by the code that was handed out for each
    int m_deviceCodes = 0;
    // Declared last, so it is constructed after the members its handler uses and destroyed before
    // them.
    Platform::Http::Server m_server{[this](ServerRequest request) { return serve(std::move(request)); }, {}};
};

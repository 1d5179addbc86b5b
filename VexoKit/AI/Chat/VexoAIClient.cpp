/*
 * Sends chat requests to the configured provider and turns the replies into text, balances or
 * errors. A whole reply goes through buildRequest, post and replyObject before its text is taken
 * out; a streamed one is left to VexoAIReplyStream, which gets the same kind of body. The provider
 * decides which credential goes along and whether a balance is passed on. Failures in the address,
 * the key or the reply are thrown as VexoAIClientError.
 */
#include "VexoKit/AI/Chat/VexoAIClient.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/LenientJson.h"
#include "VexoKit/AI/Chat/ChatText.h"
#include "VexoKit/AI/Chat/VexoAIReplyStream.h"
#include "VexoKit/Account/VexoCreditsAccountStore.h"
#include <QStringDecoder>

namespace Http = Platform::Http;

static QJsonObject oneTurn(const QString& systemPrompt, const QString& userPrompt) {
    return {{"messages",
             QJsonArray{VexoAIClient::message("system", systemPrompt), VexoAIClient::message("user", userPrompt)}}};
}

static std::optional<QString> extractNonStreamingContent(const QJsonObject& reply) {
    // Steps that don't exist give an undefined value here, so no level needs its own test.
    const QJsonValue content = reply["choices"][0]["message"]["content"];
    const auto text = ChatText::content(content, "\n");
    // A string counts even when empty, as the model's real answer. An array without text doesn't,
    // and the other shapes are tried: message.content, then response.
    if (text && (content.isString() || !text->isEmpty())) return text;
    return LenientJson::firstText({reply["message"]["content"], reply["response"]});
}

// Takes numbers and numbers written as text, such as "12.5".
static std::optional<double> parseFiniteDouble(const QJsonValue& value) {
    bool isNumber = value.isDouble();
    const double number = isNumber ? value.toDouble() : value.toString().toDouble(&isNumber);
    // Text such as "inf" or "nan" converts without an error and is sorted out here.
    return isNumber && std::isfinite(number) ? std::optional(number) : std::nullopt;
}

QJsonObject VexoAIClient::message(const QString& role, const QString& content) {
    return {{"role", role}, {"content", content}};
}

QCoro::Task<Http::Request> VexoAIClient::buildRequest(QJsonObject body, VexoAICall call) const {
    const auto url = GatewayAddress::webURL(call.config.endpointURL);
    if (!url) throw VexoAIClientError(VexoAIClientError::Kind::invalidEndpoint);
    // The body's own flag decides the longer timeout and the Accept header, so set it before
    // calling.
    const bool streams = body.value("stream").toBool();
    // Has to come before the body is serialised below, and replaces a model already named there.
    body.insert("model", call.config.model);
    Http::Request request{.url = *url,
                          .method = "POST",
                          .headers = {{"Content-Type", "application/json"}},
                          .body = QJsonDocument(body).toJson(QJsonDocument::Compact),
                          .timeout = std::chrono::seconds(streams ? 180 : 90),
                          .cancellation = call.cancellation};
    // The local server gets no Authorization header, even if the call carries a key.
    if (call.config.provider == VexoAIProvider::ollamaLocal) co_return request;

    QString credential = call.apiKey.trimmed();
    if (call.config.provider == VexoAIProvider::pellandOnCredits) {
        request.headers.insert("X-Pelland-App", GatewayAddress::currentAppHeader().toUtf8());
        // A key given with the call goes first; the saved token is fetched for this provider
        // alone.
        if (credential.isEmpty()) credential = (co_await m_accountManager->savedToken()).value_or(QString());
    }
    // Thrown before anything is sent, so a missing key costs no request.
    if (credential.isEmpty()) throw VexoAIClientError(VexoAIClientError::Kind::missingAPIKey);
    request.headers.insert("Authorization", "Bearer " + credential.toUtf8());
    if (streams) request.headers.insert("Accept", "text/event-stream");
    co_return request;
}

// Gives a function that can be called for any provider; for those without credits it does nothing.
VexoAIClient::BillingHandler VexoAIClient::billingHandOver(VexoAIProvider provider) const {
    if (provider != VexoAIProvider::pellandOnCredits) return [](const VexoAIBalance&) {};
    BillingHandler handler = m_onBillingUpdate;
    // The session is captured now and not when the reply arrives, so the balance is handed over
    // with the session in which the call began.
    if (!handler)
        handler = [session = VexoCreditsAccountStore::shared().session()](const VexoAIBalance& balance) {
            VexoCreditsAccountStore::shared().applyLiveBillingBalance(balance.availableUSD, balance.creditsAvailable,
                                                                      session);
        };
    return [handler](const VexoAIBalance& balance) {
        // A reply that names neither figure must not overwrite the balance that is known.
        if (balance != VexoAIBalance()) handler(balance);
    };
}

QCoro::Task<Http::Response> VexoAIClient::post(QJsonObject body, VexoAICall call) const {
    // Taken before the first wait, which is what ties the balance to the session at the start.
    const BillingHandler handOver = billingHandOver(call.config.provider);
    const Http::Request request = co_await buildRequest(body, call);
    const Http::Response response = co_await Http::send(request);
    // Refused requests report no balance, but their response is still returned, for replyObject to
    // turn into an error.
    if (response.ok()) handOver(extractBillingBalance(response.headers, LenientJson::object(response.body)));
    co_return response;
}

QJsonObject VexoAIClient::replyObject(const Http::Response& response) {
    if (!response.ok()) throw parseHTTPError(response.status, response.body);
    const QJsonObject object = LenientJson::object(response.body);
    // A body from which no members can be read counts as no reply, an empty object included.
    if (object.isEmpty()) throw VexoAIClientError(VexoAIClientError::Kind::emptyResponse);
    return object;
}

QCoro::Task<QString> VexoAIClient::complete(QString systemPrompt, QString userPrompt, VexoAICall call) const {
    QJsonObject body = oneTurn(systemPrompt, userPrompt);
    if (call.config.provider == VexoAIProvider::ollamaLocal) body.insert("stream", false); // it streams unless told
    const auto text = extractNonStreamingContent(replyObject(co_await post(body, call)));
    // Thrown only if no text is found; an empty text is returned as an empty answer.
    if (!text) throw VexoAIClientError(VexoAIClientError::Kind::emptyResponse);
    co_return text->trimmed();
}

std::unique_ptr<VexoAIReplyStream> VexoAIClient::completeStreaming(const QString& systemPrompt,
                                                                   const QString& userPrompt, VexoAICall call) const {
    QJsonObject body = oneTurn(systemPrompt, userPrompt);
    // This is the flag by which buildRequest chooses 180 seconds over 90 and asks for an event
    // stream.
    body.insert("stream", true);
    return std::make_unique<VexoAIReplyStream>(*this, body, std::move(call));
}

VexoAIClientError VexoAIClient::parseHTTPError(int statusCode, const QByteArray& data) {
    using enum VexoAIClientError::Kind;
    QStringDecoder decoder(QStringDecoder::Utf8);
    const QString decoded = decoder(data);
    // Bytes that aren't valid UTF-8 are dropped whole, so they can't end up in the message.
    const QString raw = decoder.hasError() ? QString() : decoded.trimmed();
    const QJsonObject body = LenientJson::object(data);
    const QJsonValue error = body["error"];
    // The error may be a text itself or an object with a code or a type; the first that is text is
    // taken.
    const QString code =
        LenientJson::firstText({error, error["code"], error["type"], body["code"]}).value_or(QString());
    const auto message = LenientJson::firstText({body["message"], error["message"]});

    if (statusCode == 402) {
        const QString budgetCode = "app_budget_exceeded";
        // Status 402 has two meanings. The budget code is looked for in the whole body too, in
        // case it stands in another field; without it the credits have run out.
        if (code.toLower() != budgetCode && !raw.toLower().contains(budgetCode))
            return {insufficientCredits, {.message = message}};
        return {appBudgetExceeded, {.message = message, .app = LenientJson::firstText({body["app"], error["app"]})}};
    }
    // The message goes first, then the code, then the raw body. For {"error": "busy"} there is no
    // message, so "busy" is shown.
    const QString words = message && !message->isEmpty() ? *message : !code.isEmpty() ? code : raw;
    return {httpError, {.statusCode = statusCode, .message = Platform::firstCharacters(words, 300)}};
}

VexoAIBalance VexoAIClient::extractBillingBalance(const Http::Headers& headers, const QJsonObject& jsonObject) {
    // A header that is absent gives an empty text, which isn't a number, and so no figure.
    const auto header = [&](const char* name) { return parseFiniteDouble(QString::fromLatin1(headers.value(name))); };
    const QJsonValue billing = jsonObject["pellandon_billing"];
    auto dollars = parseFiniteDouble(billing["available_usd"]);
    // Millionths of a dollar: 2500000 becomes 2.5. They count only where the amount in dollars is
    // missing.
    if (const auto micros = parseFiniteDouble(billing["available_micros"]); micros && !dollars) dollars = *micros / 1e6;
    const auto credits = parseFiniteDouble(billing["credits_available"]);
    // The body goes before the headers, for each figure by itself, so one may come from either
    // place.
    return {dollars ? dollars : header("x-pelland-available-usd"),
            credits ? credits : header("x-pelland-credits-available")};
}

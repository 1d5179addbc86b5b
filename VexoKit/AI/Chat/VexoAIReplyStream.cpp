/*
 * Reads a chat reply line by line and gives out its text in fragments. The constructor starts
 * open(), which leaves either a body in m_body or an error for the first next() to throw. Each
 * next() then reads lines until one yields text, decoding them as Ollama's JSON lines or as
 * server-sent events. The balance gathered on the way is handed over by finish(), and an empty
 * m_body marks the end.
 */
#include "VexoKit/AI/Chat/VexoAIReplyStream.h"
#include "Platform/Foundation/LenientJson.h"
#include "VexoKit/AI/Chat/ChatText.h"

// A missing or empty "choices" yields an undefined value rather than a failure, so such an event
// gives empty text and next() reads on. The other two shapes count when the delta has no content.
static QString extractOpenAIStreamDelta(const QJsonObject& event) {
    const QJsonValue choice = event["choices"][0];
    if (const auto delta = ChatText::content(choice["delta"]["content"], {})) return *delta;
    return LenientJson::firstText({choice["message"]["content"], choice["text"]}).value_or(QString());
}

static QString extractOllamaStreamDelta(const QJsonObject& event) {
    return LenientJson::firstText({event["message"]["content"], event["response"]}).value_or(QString());
}

VexoAIReplyStream::VexoAIReplyStream(const VexoAIClient& client, const QJsonObject& body, VexoAICall call)
    : m_provider(call.config.provider)
    , m_handOver(client.billingHandOver(m_provider))
    , m_callerStops(call.cancellation, [this] { m_stop.request_stop(); }) {
    // The request listens to m_stop, which both the caller's token and the destructor trigger. If
    // the caller had cancelled already, the callback has run by now; m_stop must therefore be
    // declared before m_callerStops.
    call.cancellation = m_stop.get_token();
    m_opening.emplace(open(client, body, call));
}

VexoAIReplyStream::~VexoAIReplyStream() {
    endTasks();
    m_stop.request_stop();
}

// The parameters are taken by value because the coroutine goes on after the constructor's
// references are gone.
QCoro::Task<> VexoAIReplyStream::open(VexoAIClient client, QJsonObject body, VexoAICall call) {
    constexpr qsizetype errorBodyLimit = 8192;
    const auto request = co_await client.buildRequest(body, call);
    const auto stream = co_await Platform::Http::open(request);
    if (!stream->head().ok()) {
        QByteArray problem;
        while (problem.size() < errorBodyLimit) {
            const QByteArray more = co_await stream->read();
            if (more.isEmpty()) break;
            problem += more;
        }
        // The last chunk may overshoot the limit, so the surplus is cut off here.
        throw VexoAIClient::parseHTTPError(stream->head().status, problem.left(errorBodyLimit));
    }
    m_balance = VexoAIClient::extractBillingBalance(stream->head().headers, {});
    m_body = stream;
}

QCoro::Task<std::optional<QString>> VexoAIReplyStream::next() {
    try {
        // Taking the task out first means it is awaited once: after a failed opening the next call
        // finds neither task nor body and reports the end.
        if (auto opening = std::exchange(m_opening, std::nullopt)) co_await *opening;
        while (m_body && !m_stop.stop_requested()) {
            const auto body = m_body; // outlives the wait, even if this doesn't
            const auto line = co_await body->readLine();
            if (!line) {
                // A body that ends without a closing mark still has its balance handed over.
                finish();
                break;
            }
            const QString fragment =
                m_provider == VexoAIProvider::ollamaLocal ? readOllamaLine(*line) : readEvent(line->trimmed());
            if (!fragment.isEmpty()) co_return fragment;
        }
    } catch (const Platform::Error&) {
        m_body.reset();
        // A failure after a stop was requested counts as the cancellation and ends the reply
        // quietly.
        if (!m_stop.stop_requested()) throw;
    }
    m_body.reset();
    co_return std::nullopt;
}

// Once the head has left, a server can tell of a failure only in the body.
QJsonObject VexoAIReplyStream::decode(const QByteArray& payload) const {
    const QJsonObject event = LenientJson::object(payload);
    const QJsonValue error = event["error"];
    if (error.toObject().isEmpty() && error.toString().isEmpty()) return event;
    // A code that is missing or not a number falls back to the status of the head, which was a
    // success. This needs m_body, so decode() must run before finish().
    const int status = error["code"].toInt(m_body->head().status);
    throw VexoAIClient::parseHTTPError(status, payload);
}

QString VexoAIReplyStream::readOllamaLine(const QByteArray& line) {
    const QJsonObject event = decode(line);
    // The last object may carry text as well; it is still returned, and the following next()
    // reports the end.
    if (event["done"].toBool()) finish();
    return extractOllamaStreamDelta(event);
}

QString VexoAIReplyStream::readEvent(const QByteArray& line) {
    const bool isData = line.startsWith("data:");
    // Blank lines, comments and other event fields are passed over, but a bare JSON object is read
    // as if it followed "data:".
    if (!isData && !line.startsWith('{')) return {};
    const QByteArray payload = isData ? line.mid(5).trimmed() : line;
    if (payload == "[DONE]") {
        finish();
        return {};
    }
    const QJsonObject event = decode(payload);
    const VexoAIBalance told = VexoAIClient::extractBillingBalance({}, event);
    // An event may tell one of the two figures; the other keeps what the head or an earlier event
    // said.
    if (told.availableUSD) m_balance.availableUSD = told.availableUSD;
    if (told.creditsAvailable) m_balance.creditsAvailable = told.creditsAvailable;
    return extractOpenAIStreamDelta(event);
}

void VexoAIReplyStream::finish() {
    m_body.reset();
    m_handOver(m_balance);
}

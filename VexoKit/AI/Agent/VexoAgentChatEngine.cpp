/*
 * Runs the exchange between a model and its tools: each step sends the whole conversation, reads
 * the reply, runs the tools it calls and appends their results for the next step. The loop ends
 * with a reply without calls, a tool that needs a person, the step limit or an exception. Replies
 * come in several shapes, and calls either as structured data or as JSON written in the text;
 * SingleTurnResult hides that difference, so the loop treats both alike.
 */
#include "VexoKit/AI/Agent/VexoAgentChatEngine.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/LenientJson.h"
#include "VexoKit/AI/Chat/ChatText.h"
#include "VexoKit/Texts/VexoText.h"
#include <QRegularExpression>

namespace {

struct SingleTurnResult {
    QString text;
    VexoAgentChatEngine::NativeToolCalls native = {};

    // Structured calls win, and the text is searched only when there are none. A written call
    // leaves raw empty, which tells the two methods below to answer in plain messages.
    QList<VexoAgentToolCall> calls() const {
        if (!native.calls.isEmpty()) return native.calls;
        const auto written = VexoAgentChatEngine::parseFallbackJSONToolCall(text);
        return written ? QList{*written} : QList<VexoAgentToolCall>();
    }
    QJsonObject echo() const {
        QJsonObject message = VexoAIClient::message("assistant", text);
        if (native.raw.isEmpty()) return message;
        message.insert("tool_calls", native.raw);
        if (text.isEmpty()) message.remove("content");
        return message;
    }
    QJsonObject resultMessage(const VexoAgentToolCall& call, const QString& output) const {
        // Keeps a long result from filling the conversation, which is sent again at each step. The
        // note is added only if the cut made the text shorter.
        QString content = Platform::firstCharacters(output, 6000);
        if (content.size() < output.size()) content += "\n…[truncated]";
        // A written call has no tool_calls entry in the conversation that a "tool" message could
        // refer to, so its result goes in as a user message.
        if (native.raw.isEmpty())
            return VexoAIClient::message("user", "[Tool result for " + call.name + "]:\n" + content);
        return {{"role", "tool"}, {"tool_call_id", call.id}, {"name", call.name}, {"content", content}};
    }
};

QString newCallID() { return Json::encode(QUuid::createUuid()).toString(); }

void throwIfCancelled(const VexoAICall& call) {
    using Platform::Http::Error;
    if (call.cancellation.stop_requested())
        throw Error(Error::Kind::cancelled, vexoText("Cancelled.", "İptal edildi."));
}

QJsonArray openingConversation(const VexoAgentRun& run) {
    QJsonArray messages{VexoAIClient::message("system", run.systemPrompt)};
    // The ten latest messages are taken before errors and blanks are dropped, so with two errors
    // among them eight are sent. The minimum keeps last() within the size of a short history.
    for (const auto& earlier : run.history.last(qMin<qsizetype>(run.history.size(), 10)))
        if (!earlier.isError && !earlier.text.trimmed().isEmpty())
            messages.append(
                VexoAIClient::message(Platform::rawValue(earlier.role), Platform::firstCharacters(earlier.text, 2400)));
    messages.append(VexoAIClient::message("user", run.userMessage));
    return messages;
}

SingleTurnResult readTurn(const QJsonObject& reply) {
    // A missing key or index yields an undefined value, so each shape can be tried without
    // checking the levels above it.
    for (const QJsonValue& message : {reply["choices"][0]["message"], reply["message"]})
        if (message.isObject())
            return {ChatText::content(message["content"], "\n").value_or(QString()),
                    VexoAgentChatEngine::parseNativeToolCalls(message.toObject())};
    if (reply["response"].isString()) return {reply["response"].toString()};
    throw VexoAIClientError(VexoAIClientError::Kind::emptyResponse);
}

QCoro::Task<SingleTurnResult> sendSingleTurn(VexoAIClient client, QJsonArray messages, QJsonArray tools,
                                             VexoAICall call) {
    const bool isOllama = call.config.provider == VexoAIProvider::ollamaLocal;
    QJsonObject body{{"messages", messages}, {"stream", false}};
    if (!tools.isEmpty()) {
        body.insert("tools", tools);
        if (!isOllama) body.insert("tool_choice", "auto");
    }
    auto response = co_await client.post(body, call);
    // A local model without tool support refuses the whole request, so it is sent once more
    // without them. The model may still write a call in its text.
    const bool knowsNoTools = isOllama && response.status == 400 && response.body.toLower().contains("tool");
    if (knowsNoTools && !tools.isEmpty()) {
        body.remove("tools");
        response = co_await client.post(body, call);
    }
    co_return readTurn(VexoAIClient::replyObject(response));
}

} // namespace

QCoro::Task<QString> VexoAgentChatEngine::runAgentLoop(VexoAgentRun run) const {
    const VexoAIClient client = m_client; // the engine needn't outlive the run
    QJsonArray messages = openingConversation(run), tools;
    for (const auto& tool : run.tools) tools.append(tool.toOpenAIDictionary());

    // A limit of 0 still makes one request, and 50 makes at most 14.
    for (int step = 0; step < std::clamp(run.maxSteps, 1, 14); ++step) {
        throwIfCancelled(run.call);
        const SingleTurnResult turn = co_await sendSingleTurn(client, messages, tools, run.call);
        const auto calls = turn.calls();
        if (calls.isEmpty()) {
            const QString answer = turn.text.trimmed();
            co_return answer.isEmpty() ? vexoText("Done.", "Tamamlandı.") : answer;
        }
        // The message with the calls must come before their results, which refer to it by id.
        messages.append(turn.echo());
        std::optional<QString> requestToPerson;
        for (const VexoAgentToolCall& call : calls) {
            throwIfCancelled(run.call);
            const VexoAgentToolResult result = co_await run.executeTool(call);
            const VexoAgentStepRecord record{QUuid::createUuid(), call.name, call.summary(), result.ok,
                                             QDateTime::currentDateTimeUtc()};
            if (run.onToolStep) co_await run.onToolStep(record);
            messages.append(turn.resultMessage(call, result.output));
            // The remaining calls of the turn still run, so that each gets its result; if several
            // need a person, the last output is returned.
            if (result.requiresHumanAction) requestToPerson = result.output;
        }
        if (requestToPerson) co_return *requestToPerson;
    }
    co_return vexoText("Reached maximum tool steps for this turn. Ask a follow-up to continue.",
                       "Bu tur için maksimum araç adımına ulaşıldı. Devam etmek için yeni bir talimat verebilirsiniz.");
}

VexoAgentChatEngine::NativeToolCalls VexoAgentChatEngine::parseNativeToolCalls(const QJsonObject& message) {
    NativeToolCalls parsed;
    for (QJsonObject raw : LenientJson::objects(message["tool_calls"])) {
        const QJsonValue function = raw.value("function");
        // An entry without a name is left out of both lists, which keeps them in step.
        if (!function["name"].isString()) continue;
        // The made-up id goes into raw as well, so the echoed call and its result carry the same
        // one.
        if (!raw.value("id").isString()) raw.insert("id", newCallID());
        const QJsonValue given = function["arguments"];
        const QJsonObject arguments =
            given.isString() ? LenientJson::object(given.toString().toUtf8()) : given.toObject();
        parsed.calls.append(
            {raw.value("id").toString(), function["name"].toString(), AnySendableValue::mapFrom(arguments)});
        parsed.raw.append(raw);
    }
    return parsed;
}

std::optional<VexoAgentToolCall> VexoAgentChatEngine::parseFallbackJSONToolCall(const QString& text) {
    static const QRegularExpression fence("```json(.*?)```", QRegularExpression::DotMatchesEverythingOption);
    const auto fenced = fence.match(text);
    // The first fenced block is used if there is one, otherwise the whole text. Thus {"tool":
    // "open"} alone is a call without arguments.
    const QString candidate = fenced.hasMatch() ? fenced.captured(1) : text;
    const QJsonObject object = LenientJson::object(candidate.trimmed().toUtf8());
    const QString name = object["tool"].toString().trimmed();
    if (name.isEmpty()) return {};
    return VexoAgentToolCall{newCallID(), name, AnySendableValue::mapFrom(object["arguments"].toObject())};
}

QString VexoAgentChatEngine::friendlyErrorMessage(const std::exception& error, VexoLanguage language) {
    if (const auto* ours = dynamic_cast<const VexoAIClientError*>(&error)) return ours->localizedDescription(language);
    const QString text = Platform::errorText(error);
    const auto mentions = [&](const char* words) { return text.toLower().contains(QRegularExpression(words)); };
    const auto* network = dynamic_cast<const Platform::Http::Error*>(&error);
    // Being unreachable counts as a local failure only if the text names this computer, while the
    // other words tested with it suffice alone. This comes before the sign-in words, so it wins
    // when both occur.
    const bool isAbsent = network && network->kind == Platform::Http::Error::Kind::unreachable;
    if ((isAbsent && mentions("localhost|127\\.0\\.0\\.1")) ||
        mentions("11434|1234|could not connect|connection refused"))
        return vexoText("Could not reach your local AI server (Ollama / LM Studio). Start it or switch to PellandOn "
                        "Credits in AI Settings.",
                        "Yerel AI motoruna (Ollama / LM Studio) ulaşılamadı. Uygulamanın açık olduğundan emin olun "
                        "veya AI Ayarları'ndan PellandOn Kredisi seçin.",
                        {}, language);
    if (mentions("401|unauthorized|invalid_api_key"))
        return vexoText("Authentication failed. Check your PellandOn sign-in or API key in Settings → AI Assistant.",
                        "Kimlik doğrulama başarısız. Ayarlar → AI Asistan bölümünden PellandOn oturumunuzu veya API "
                        "anahtarınızı kontrol edin.",
                        {}, language);
    return text;
}

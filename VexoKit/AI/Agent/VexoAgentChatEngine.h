#pragma once
#include "VexoKit/AI/Agent/VexoAgentChatMessage.h"
#include "VexoKit/AI/Agent/VexoAgentTool.h"
#include "VexoKit/AI/Chat/VexoAIClient.h"

struct VexoAgentRun {
    QString systemPrompt;
    QList<VexoAgentChatMessage> history = {};
    QString userMessage;
    QList<VexoAgentToolDefinition> tools = {};
    VexoAICall call;
    int maxSteps = 8; // requests to the model, 1 to 14
    std::function<QCoro::Task<>(VexoAgentStepRecord)> onToolStep = {};
    std::function<QCoro::Task<VexoAgentToolResult>(VexoAgentToolCall)> executeTool; // a failure is a result too
};

// Lets a model use tools, one after the other, until it has an answer.
class VexoAgentChatEngine {
public:
    explicit VexoAgentChatEngine(VexoAIClient client) : m_client(std::move(client)) {}

    // Throws what the client throws; once it is cancelled, no further tool runs.
    QCoro::Task<QString> runAgentLoop(VexoAgentRun run) const;

    struct NativeToolCalls {
        QList<VexoAgentToolCall> calls;
        QJsonArray raw; // the same calls as the model is shown them again: servers insist on a result for each
    };
    static NativeToolCalls parseNativeToolCalls(const QJsonObject& message);
    // For models without tool calls of their own, which write {"tool": …, "arguments": …} instead.
    static std::optional<VexoAgentToolCall> parseFallbackJSONToolCall(const QString& text);
    static QString friendlyErrorMessage(const std::exception& error, VexoLanguage language);

private:
    VexoAIClient m_client;
};

#pragma once
#include "VexoKit/AI/Agent/AnySendableValue.h"

// A tool that the model may call.
struct VexoAgentToolDefinition {
    QString name, description;
    AnySendableValue::Map parametersJSON = {}; // a JSON Schema
    bool operator==(const VexoAgentToolDefinition&) const = default;

    QJsonObject toOpenAIDictionary() const;
};

struct VexoAgentToolCall {
    QString id, name;
    AnySendableValue::Map arguments = {};
    bool operator==(const VexoAgentToolCall&) const = default;

    QString summary() const; // one line for people, without secrets
};

struct VexoAgentToolResult {
    bool ok = false;
    QString output;
    bool requiresHumanAction = false; // ends the turn after this step, with the output as its answer
    bool operator==(const VexoAgentToolResult&) const = default;
};

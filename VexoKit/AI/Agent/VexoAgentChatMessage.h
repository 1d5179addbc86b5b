#pragma once
#include "Platform/Foundation/Json.h"

// A tool that ran, as people are shown it.
struct VexoAgentStepRecord {
    QUuid id;
    QString toolName, summary;
    bool ok = false;
    QDateTime timestamp;
    bool operator==(const VexoAgentStepRecord&) const = default;

    static void fields(auto& f) {
        using R = VexoAgentStepRecord;
        f.required("id", &R::id);
        f.required("toolName", &R::toolName);
        f.required("summary", &R::summary);
        f.required("ok", &R::ok);
        f.required("timestamp", &R::timestamp);
    }
};

// One message of a conversation with the agent. The model is not shown those that are errors.
struct VexoAgentChatMessage {
    enum class Role { user, assistant };

    QUuid id;
    Role role = Role::user;
    QString text;
    QList<VexoAgentStepRecord> steps;
    bool isError = false;
    QDateTime timestamp;
    bool operator==(const VexoAgentChatMessage&) const = default;

    static void fields(auto& f) {
        using R = VexoAgentChatMessage;
        f.required("id", &R::id);
        f.required("role", &R::role);
        f.required("text", &R::text);
        f.required("steps", &R::steps);
        f.required("isError", &R::isError);
        f.required("timestamp", &R::timestamp);
    }
};

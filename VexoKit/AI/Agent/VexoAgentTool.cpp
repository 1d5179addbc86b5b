/*
 * Converts tool definitions to the form that the model is given, and calls to a short line for
 * people.
 */
#include "VexoKit/AI/Agent/VexoAgentTool.h"
#include "Platform/Foundation/Characters.h"
#include <QRegularExpression>

QJsonObject VexoAgentToolDefinition::toOpenAIDictionary() const {
    return {{"type", "function"},
            {"function", QJsonObject{{"name", name},
                                     {"description", description},
                                     {"parameters", AnySendableValue::objectFrom(parametersJSON)}}}};
}

QString VexoAgentToolCall::summary() const {
    static const QRegularExpression secret("password|secret|token|api[_-]?key|authorization|passphrase|credential",
                                           QRegularExpression::CaseInsensitiveOption);
    if (arguments.isEmpty()) return name;
    QStringList parts;
    // The map sorts its keys, so the first two are alphabetical, not in the model's order. A
    // secret is recognised by its key alone: {"api_key": "x", "url": "a"} gives name(api_key=••••,
    // url=a).
    for (const QString& key : arguments.keys().mid(0, 2)) {
        const QString value = key.contains(secret) ? "••••" : arguments[key].stringValue().value_or("…");
        const QString shown = Platform::firstCharacters(value, 36);
        parts.append(key + "=" + shown + (shown == value ? "" : "…"));
    }
    return name + "(" + parts.join(", ") + ")";
}

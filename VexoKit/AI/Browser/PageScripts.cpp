/*
 * Builds the JavaScript programs that are run in a page. Each one puts its parameters first as
 * constants, then the script files, and ends by calling run() and returning its result as JSON
 * text. Numbers are clamped here, so the scripts receive values within fixed limits.
 */
#include "VexoKit/AI/AIResources.h"
#include "VexoKit/AI/Browser/VexoWebPageAgentBridge.h"
#include <QJsonArray>
#include <QJsonDocument>

namespace VexoWebPageAgentBridge {

// A JSON document holds an array or object, not a bare value, so the value is wrapped in an array
// and the brackets are cut off: ["a"] becomes "a". Quotes inside a text come out escaped and do
// not end the literal.
static QString literal(const QJsonValue& value) {
    return QString::fromUtf8(QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact).mid(1).chopped(1));
}

// The last of the files defines run(); those before it, what that uses.
static QString program(const QList<std::pair<QString, QJsonValue>>& constants, const QStringList& files) {
    // The function keeps the constants out of the page's global scope, where declaring them a
    // second time would fail.
    QString text = "(function () {\n";
    for (const auto& [name, value] : constants) text += "const " + name + " = " + literal(value) + ";\n";
    for (const QString& file : files) text += QString::fromUtf8(aiResource("Browser/Scripts/" + file + ".js"));
    return text + "return JSON.stringify(run());\n})()";
}

QString jsonStringLiteral(const QString& text) { return literal(text); }

QString snapshotScript(const SnapshotOptions& options) {
    return program({{"MAX_NODES", std::clamp(options.maxNodes, 10, 200)},
                    {"MAX_TEXT", std::clamp(options.maxTextChars, 400, 16000)},
                    {"MODE", options.mode},
                    {"DIFF", options.diff}},
                   {"text", "snapshot"});
}

QString extractTextScript(int maxChars) {
    return program({{"MAX", std::clamp(maxChars, 500, 20000)}}, {"text", "extract"});
}

QString inspectTargetScript(const QString& target) {
    return program({{"TARGET", target}}, {"text", "target", "inspect"});
}

QString clickScript(const QString& target, const std::optional<QString>& label) {
    return program({{"TARGET", target}, {"BADGE", label.value_or("")}}, {"text", "target", "highlight", "click"});
}

QString fillScript(const QString& target, const QString& value, const std::optional<QString>& label) {
    return program({{"TARGET", target}, {"VALUE", value}, {"BADGE", label.value_or("Draft")}},
                   {"text", "target", "highlight", "fill"});
}

QString pressKeyScript(const QString& key) { return program({{"KEY", key}}, {"key"}); }

QString scrollScript(const QString& direction, int amount) {
    return program({{"DIR", direction.toLower()}, {"PX", std::clamp(amount, 80, 3000)}}, {"scroll"});
}

} // namespace VexoWebPageAgentBridge

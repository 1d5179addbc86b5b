#pragma once
#include <QString>
#include <optional>

// Programs that let an agent read and use a page in any web view. The value of each is a JSON text.
namespace VexoWebPageAgentBridge {

struct SnapshotOptions {
    int maxNodes = 80;
    int maxTextChars = 4000;
    QString mode = "all"; // or "forms", "buttons", "links"
    bool diff = false;    // only what has changed since the last one of this address
};
QString snapshotScript(const SnapshotOptions& options);
QString extractTextScript(int maxChars);

// A target is a reference of the latest snapshot ("@e3"), "text=" and some words, or a CSS selector.
QString inspectTargetScript(const QString& target);
QString clickScript(const QString& target, const std::optional<QString>& label = {});
QString fillScript(const QString& target, const QString& value, const std::optional<QString>& label = {});
QString pressKeyScript(const QString& key);
QString scrollScript(const QString& direction, int amount);

QString jsonStringLiteral(const QString& text);
QString formatCompactSnapshot(const QString& json); // for a prompt; what is no JSON object stays as it is

// Whether it looks like sending, paying or deleting, so that a person should be asked first.
bool isRiskyAction(const QString& target, const QString& label = {}, const QString& resolvedElementText = {});

} // namespace VexoWebPageAgentBridge

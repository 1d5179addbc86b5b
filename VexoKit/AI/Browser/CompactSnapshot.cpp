/*
 * Turns the JSON of a page snapshot into plain lines for a prompt: a heading, then the references,
 * then the text, with empty sections left out. A diff reads its own keys and adds counts to the
 * heading, or ends early if nothing has changed.
 */
#include "Platform/Foundation/LenientJson.h"
#include "VexoKit/AI/Browser/VexoWebPageAgentBridge.h"
#include <QJsonArray>

static QStringList elementLines(const QJsonValue& list) {
    QStringList lines;
    for (const QJsonValue line : list.toArray()) {
        // One entry that is no string discards the whole list.
        if (!line.isString()) return {};
        lines.append(line.toString());
    }
    return lines;
}

QString VexoWebPageAgentBridge::formatCompactSnapshot(const QString& json) {
    const QJsonObject snapshot = LenientJson::object(json.toUtf8());
    if (snapshot.isEmpty()) return json;
    const QString title = snapshot["title"].toString();
    const QString page = (title.isEmpty() ? "(untitled)" : title) + " | " + snapshot["url"].toString();
    const bool isDiff = snapshot["isDiff"].toBool();
    if (isDiff && snapshot["unchanged"].toBool())
        return "PAGE (DIFF · UNCHANGED): " + page + "\nNo changes since previous snapshot.";

    const QStringList elements = elementLines(snapshot[isDiff ? "addedElements" : "elements"]);
    const QString text = snapshot[isDiff ? "addedText" : "text"].toString();
    // Without a nodeCount the number of listed elements stands in. With 40 nodes, two added and
    // one removed this gives [total refs: 40, +2/-1].
    const QString counts = QString(" [total refs: %1, +%2/-%3]")
                               .arg(snapshot["nodeCount"].toInteger(elements.size()))
                               .arg(elements.size())
                               .arg(snapshot["removedCount"].toInteger());
    const QString added = isDiff ? "NEW " : "";
    QStringList lines{isDiff ? QString("PAGE (DIFF): " + page + counts) : QString("PAGE: " + page)};
    if (!elements.isEmpty()) lines << added + "REFS (" + QString::number(elements.size()) + "):" << elements;
    if (!text.isEmpty()) lines << added + "CONTENT:" << text;
    return lines.join(u'\n');
}

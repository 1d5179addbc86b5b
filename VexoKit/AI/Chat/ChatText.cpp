/*
 * Reads a message's content in either of its two shapes.
 */
#include "VexoKit/AI/Chat/ChatText.h"
#include "Platform/Foundation/LenientJson.h"

std::optional<QString> ChatText::content(const QJsonValue& content, const QString& separator) {
    // Something that is neither text nor array gives nothing, whereas an array without texts gives
    // an empty text.
    if (!content.isArray()) return LenientJson::firstText({content});
    QStringList texts;
    for (const QJsonObject& part : LenientJson::objects(content))
        if (const auto text = LenientJson::firstText({part["text"]})) texts.append(*text);
    return texts.join(separator);
}

#include "VexoKit/AI/Chat/ChatText.h"
#include "Platform/Foundation/LenientJson.h"
#include <QTextBoundaryFinder>

std::optional<QString> ChatText::content(const QJsonValue& content, const QString& separator) {
    if (!content.isArray()) return LenientJson::firstText({content});
    QStringList texts;
    for (const QJsonObject& part : LenientJson::objects(content))
        if (const auto text = LenientJson::firstText({part["text"]})) texts.append(*text);
    return texts.join(separator);
}

QString ChatText::firstCharacters(const QString& text, qsizetype count) {
    if (text.size() <= count) return text;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    while (count-- > 0)
        if (finder.toNextBoundary() < 0) return text;
    return text.left(finder.position());
}

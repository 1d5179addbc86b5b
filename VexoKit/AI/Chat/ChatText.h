#pragma once
#include <QJsonValue>
#include <optional>

namespace ChatText {

// The content of a message: a text, or parts whose texts are joined.
std::optional<QString> content(const QJsonValue& content, const QString& separator);

// As a reader counts them: no letter is parted from its accent.
QString firstCharacters(const QString& text, qsizetype count);

} // namespace ChatText

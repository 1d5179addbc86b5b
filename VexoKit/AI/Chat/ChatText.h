#pragma once
#include <QJsonValue>
#include <optional>

namespace ChatText {

// The content of a message: a text, or parts whose texts are joined.
std::optional<QString> content(const QJsonValue& content, const QString& separator);

} // namespace ChatText

#pragma once
#include <QStringList>
#include <algorithm>

// The text with eight bullets for each secret in it. One of three characters or fewer would blot out ordinary words.
inline QString maskSecrets(QString text, QStringList secrets) {
    std::ranges::sort(secrets, std::greater(), &QString::size); // a short one may be part of a longer one
    for (const QString& secret : secrets)
        if (secret.size() > 3) text.replace(secret, QStringLiteral("••••••••"));
    return text;
}

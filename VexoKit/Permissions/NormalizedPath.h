#pragma once
#include "Platform/Foundation/Files.h"
#include <QDir>

// Absolute, with the home folder in place of "~", without "." and "..", and without a slash at its end.
inline QString normalizedPath(const QString& path) {
    const bool isAtHome = path == u"~" || path.startsWith(u"~/");
    return QDir::cleanPath(QDir().absoluteFilePath(isAtHome ? Platform::Files::home() + path.sliced(1) : path));
}

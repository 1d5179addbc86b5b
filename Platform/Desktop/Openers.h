#pragma once
#include <QUrl>

namespace Platform {

// Whether a program of the user's desktop is registered for this address's scheme or this file's kind. Qt's opener
// reports success without one, too.
bool hasOpener(const QUrl& url);

} // namespace Platform

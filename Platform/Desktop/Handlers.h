#pragma once
#include <QCoroTask>
#include <QUrl>

namespace Platform {

// Whether a program of the user's desktop is registered for this address's scheme or this file's own kind: opening
// reports success either way. A text editor doesn't count for a file that merely consists of text.
QCoro::Task<bool> hasHandler(QUrl url);

} // namespace Platform

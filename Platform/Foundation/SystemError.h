#pragma once
#include <QString>
#include <cerrno>

namespace Platform {

// Why the system refuses something, in the person's language.
QString systemError(int number = errno);
// The same where Qt has told it: its words are English, or those of the system's language.
QString systemError(const QString& errorString);

} // namespace Platform

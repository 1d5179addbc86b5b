#pragma once
#include <QString>
#include <cerrno>

namespace Platform {

// Why the system refuses something, in the person's language.
QString systemError(int number = errno);
// What Qt says of that is English, or in the system's language: this puts it into the person's, too.
QString systemError(const QString& errorString);

} // namespace Platform

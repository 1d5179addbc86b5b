#pragma once
#include <QString>
#include <limits>

namespace Platform {

// Characters as a reader counts them: no letter is parted from its accent. The names of files also have a limit in
// bytes of UTF-8.
QString firstCharacters(const QString& text, qsizetype most,
                        qsizetype mostBytes = std::numeric_limits<qsizetype>::max());

} // namespace Platform

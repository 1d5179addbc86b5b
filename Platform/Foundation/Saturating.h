#pragma once
#include <QtGlobal>
#include <algorithm>
#include <initializer_list>
#include <limits>

namespace Platform {

// For figures from outside: a sum that doesn't fit stays at the end of the range.
inline qint64 saturatingSum(std::initializer_list<qint64> terms) {
    __int128 sum = 0;
    for (const qint64 term : terms) sum += term;
    return qint64(std::clamp<__int128>(sum, std::numeric_limits<qint64>::min(), std::numeric_limits<qint64>::max()));
}

} // namespace Platform

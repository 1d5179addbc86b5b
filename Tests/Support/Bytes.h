#pragma once
#include <QByteArray>

// Records as they lie in memory, one behind the other.
template<class... T> QByteArray bytesOf(const T&... records) {
    return (QByteArray(reinterpret_cast<const char*>(&records), sizeof records) + ...);
}

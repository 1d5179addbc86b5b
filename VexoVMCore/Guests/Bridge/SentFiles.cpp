#include "VexoVMCore/Guests/Bridge/SentFiles.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"

void SentFiles::add(const QString& path, qint64 size) {
    const std::lock_guard lock(m_mutex);
    if (size < 1 << 20)
        m_small += size;
    else
        m_sizes[path] = size;
}

qint64 SentFiles::reserve() {
    constexpr qint64 most = VMGuestDropBridgeServer::mostLeftFree;
    const std::lock_guard lock(m_mutex);
    qint64 bytes = m_small;
    for (auto file = m_sizes.begin(); file != m_sizes.end() && bytes < most;) {
        const bool isThere = OwnFiles::exists(file.key());
        if (isThere) bytes += file.value();
        file = isThere ? std::next(file) : m_sizes.erase(file);
    }
    return std::min(bytes, most);
}

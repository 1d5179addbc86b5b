/*
 * Reads the host's processor count, memory and free storage. The quick sample serves the regular
 * polls, and the full inspection is built on it, so both measure used memory and free space in the
 * same way.
 */
#pragma once
#include "Platform/Foundation/HostMemory.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include <QStorageInfo>
#include <QThread>

// Goes when the host's probe has landed.
namespace HostVirtualizationProbe {
struct LiveHostTelemetry {
    quint64 hostMemoryUsedBytes = 0;
    qint64 storageFreeBytes = 0;
};
inline LiveHostTelemetry sampleLiveTelemetry(const QString& folder) {
    // Qt reports -1 for a volume that isn't valid, which becomes 0 here.
    return {Platform::HostMemory::sample().used(), qMax<qint64>(QStorageInfo(folder).bytesAvailable(), 0)};
}
inline HostVirtualizationCapabilities inspect(const QString& folder) {
    HostVirtualizationCapabilities host;
    const LiveHostTelemetry live = sampleLiveTelemetry(folder);
    host.hostCPUCount = host.maxAllowedCPUCount = QThread::idealThreadCount();
    // The limit for guests is simply all that the host has, as with the processors above.
    host.hostPhysicalMemoryBytes = host.maxAllowedMemoryBytes = Platform::HostMemory::installed();
    host.hostMemoryUsedBytes = live.hostMemoryUsedBytes;
    host.storageFreeBytes = live.storageFreeBytes;
    return host;
}
} // namespace HostVirtualizationProbe

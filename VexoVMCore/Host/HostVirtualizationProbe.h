#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"

// What this host can run. Nothing here fails: what can't be found out is 0, false or absent. No storage folder means
// the home folder.
namespace HostVirtualizationProbe {

// Looks everywhere, so not on the main thread.
HostVirtualizationCapabilities inspect(const std::optional<QString>& storageRootPath = {});

// The figures that change all the time, at the price of microseconds. A storage folder in the network may hang, so
// this too is for a background thread.
struct LiveHostTelemetry {
    quint64 hostMemoryUsedBytes = 0;
    qint64 storageFreeBytes = 0;
    bool operator==(const LiveHostTelemetry&) const = default;
};
LiveHostTelemetry sampleLiveTelemetry(const std::optional<QString>& storageRootPath = {});
quint64 queryHostUsedMemoryBytes();

// How many cores are of the fast and of the slow kind; both 0 where all are alike.
struct CoreKinds {
    qint64 performance = 0, efficiency = 0;
    bool operator==(const CoreKinds&) const = default;
};
CoreKinds coreKinds(const QString& root = {});

} // namespace HostVirtualizationProbe

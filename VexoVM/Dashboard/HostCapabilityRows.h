#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"

// What the probe found on the host, in words. They are the same in every language.
struct HostCapabilityRow {
    QString label, value;
    bool ok = true;
    bool canBeMended = true; // where it is missing: by a package, a setting or more room
};
QList<HostCapabilityRow> hostCapabilityRows(const HostVirtualizationCapabilities& host,
                                            std::optional<quint16> gatewayPort);

// Memory counts in powers of two, as that of the machines does.
QString memoryText(quint64 bytes);

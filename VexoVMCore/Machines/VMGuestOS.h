#pragma once
#include "VexoVMCore/Machines/VMArchitecture.h"
#include <QStringList>

enum class VMGuestOS { macOS, linux, windows, bsd, android, other };

// What is known of a family of guests, and what a new machine of it starts from.
struct VMGuestOSFacts {
    QString displayName, shortBadge, symbolName;
    qint64 defaultCPUCount, defaultMemoryGB, defaultDiskSizeGB;
    QString defaultSSHUsername;
    QStringList defaultPortPresetLabels; // of VMPortForwardRule::quickPresets()
    VMArchitecture preferredArchitecture;
};
const VMGuestOSFacts& facts(VMGuestOS);

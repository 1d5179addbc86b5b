#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMHardware.h"
#include <optional>

// A ready-made operating system, offered when a machine is created.
struct VMTemplateItem {
    QString id, name;
    VMGuestOS guestOS = VMGuestOS::linux;
    VMArchitecture architecture = VMArchitecture::arm64Native;
    std::optional<VMBootMode> defaultBootMode;           // nothing: as usual for the guest
    std::optional<VMStorageBusType> preferredStorageBus; // the same
    std::optional<QStringList> defaultPortPresetLabels;  // the same
    QString subtitleEN, subtitleTR;
    qint64 recommendedCPU = 1, recommendedRAMGB = 1, recommendedDiskGB = 4;
    QString defaultSSHUser;
    QString officialDownloadURL;
    std::optional<QString> directISOURL;
    bool supportsRosetta = false;
    bool supportsCloudInit = false;
    bool idealForBurner = false;
    QString badgeText;
    bool operator==(const VMTemplateItem&) const = default;
};

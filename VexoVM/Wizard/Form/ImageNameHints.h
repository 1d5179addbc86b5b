#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include <optional>

// What the name of an installer or disk image tells about the machine that it is for. The file is never opened.
struct ImageNameHints {
    std::optional<VMGuestOS> guestOS;
    std::optional<VMArchitecture> architecture;
    bool isBootDisk = false;
    bool isCloudImage = false; // which has no login without a seed
    bool needsLegacyBIOS = false;

    static ImageNameHints of(const QString& path);
};

#pragma once
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVMCore/Machines/VMCloudInitConfig.h"

// What the lab's forms hold while the user types: lists are texts there.

struct VMCloudInitDraft : VMCloudInitConfig {
    VMCloudInitDraft(const VMMachineSpec& machine, const VMStudioImages::FirstBootLogin& login); // from its last seed
    VMCloudInitConfig finished() const;
    bool operator==(const VMCloudInitDraft&) const = default;

    QString packages, commands;
};

struct VMWindowsUnattendDraft : VMWindowsUnattendConfig {
    VMWindowsUnattendDraft(const VMMachineSpec& machine, const VMStudioImages::FirstBootLogin& login);
    VMWindowsUnattendConfig finished() const;
    bool operator==(const VMWindowsUnattendDraft&) const = default;

    QString key;
};

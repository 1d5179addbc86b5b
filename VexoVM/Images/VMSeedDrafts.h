#pragma once
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVMCore/Machines/VMCloudInitConfig.h"

// What the lab's forms hold while the user types.

struct VMCloudInitDraft {
    VMCloudInitDraft(const VMMachineSpec& machine, const VMStudioImages::FirstBootLogin& login); // from its last seed
    VMCloudInitConfig finished() const;

    Platform::Published<VMCloudInitConfig> config;
    Platform::Published<QString> packages, commands;
};

struct VMWindowsUnattendDraft {
    VMWindowsUnattendDraft(const VMMachineSpec& machine, const VMStudioImages::FirstBootLogin& login);
    VMWindowsUnattendConfig finished() const;

    Platform::Published<VMWindowsUnattendConfig> config;
    Platform::Published<QString> key;
};

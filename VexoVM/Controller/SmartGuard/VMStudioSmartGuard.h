#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Snapshots that are taken by themselves.
class VMStudioSmartGuard : public VMStudioCapability {
public:
    explicit VMStudioSmartGuard(VMStudioViewModel& studio) : VMStudioCapability(studio) {}
};

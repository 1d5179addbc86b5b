#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Groups of machines, and the blueprints that describe them.
class VMStudioStacks : public VMStudioCapability {
public:
    explicit VMStudioStacks(VMStudioViewModel& studio) : VMStudioCapability(studio) {}
};

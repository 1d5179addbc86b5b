#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Services that are installed into guests or run beside them.
class VMStudioPlugins : public VMStudioCapability {
public:
    explicit VMStudioPlugins(VMStudioViewModel& studio) : VMStudioCapability(studio) {}
};

#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Guests' web servers under names of their own.
class VMStudioGateway : public VMStudioCapability {
public:
    explicit VMStudioGateway(VMStudioViewModel& studio) : VMStudioCapability(studio) {}
};

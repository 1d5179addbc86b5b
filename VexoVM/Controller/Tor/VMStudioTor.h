#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Guests' traffic through a Tor process on the host.
class VMStudioTor : public VMStudioCapability {
public:
    explicit VMStudioTor(VMStudioViewModel& studio) : VMStudioCapability(studio) {}
};

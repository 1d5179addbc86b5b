#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// Phones and tablets as remotes.
class VMStudioPhones : public VMStudioCapability {
public:
    explicit VMStudioPhones(VMStudioViewModel& studio) : VMStudioCapability(studio) {}
};

#pragma once
#include "VexoVMCore/Mobile/VMMobileBridgeHandlers.h"

class VMStudioViewModel;

// The studio as a paired phone sees and drives it. The table must not outlive the studio.
VMMobileBridgeHandlers makeMobileBridgeHandlers(VMStudioViewModel& studio);

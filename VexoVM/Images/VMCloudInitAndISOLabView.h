#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;
struct VMMachineSpec;

// The section "Cloud-Init & ISO Lab": the discs that set a guest up without questions.
UI::View VMCloudInitAndISOLabView(VMStudioViewModel& studio);

// Its forms, filled in for a machine when they appear. The first-boot login has been looked up by then.
UI::View VMCloudInitForm(VMStudioViewModel& studio, const VMMachineSpec& machine);
UI::View VMWindowsUnattendForm(VMStudioViewModel& studio, const VMMachineSpec& machine);

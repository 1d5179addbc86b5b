#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// The section in which phones are paired and revoked.
UI::View VMMobileCompanionView(VMStudioViewModel& studio);

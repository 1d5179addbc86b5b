#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// What a person can do so that this computer's processor runs machines itself. Nothing where it does, or never will.
UI::View VMAccelerationNotice(VMStudioViewModel& studio);

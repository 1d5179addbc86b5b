#pragma once
#include "Platform/UI/View.h"
#include "VexoVMCore/Machines/VMGuestOS.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"

// A state and a guest system have the same colour wherever they are shown.
namespace VMVisualStyle {
const QColor& accent();
QColor torPurple();
QColor color(VMRunState state);
QColor color(VMGuestOS os);
} // namespace VMVisualStyle

// Small capsules that name them.
UI::View VMRunStatePill(const VMRuntimeStatus& status);
UI::View VMGuestOSBadge(VMGuestOS os);

#pragma once
#include "Platform/UI/View.h"

// An area that is dragged out of its window, as a tab is to become a window of its own.
struct VexoTearOff {
    std::function<void(bool outside)> onTearOffStateChanged;
    std::function<void(QPoint onScreen)> onTearOffDropped; // outside the window
};
UI::View VexoTearOffDragRegion(const VexoTearOff& tearOff);

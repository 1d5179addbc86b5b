#pragma once
#include "VexoKit/Look/VexoButtons.h"
#include "VexoVM/Controller/Machines/VMMachineAction.h"

// By the action's own title where the place has none.
inline UI::View VMActionButton(const VMMachineAction& action, const QString& title = {}) {
    return VexoButton(title.isEmpty() ? action.title() : title, action.symbol(), action);
}

#pragma once
#include "VexoKit/Look/VexoButtons.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// By the action's own title where the place has none.
inline UI::View VMActionButton(const VMMachineAction& action, const QString& title = {}) {
    return VexoButton(title.isEmpty() ? action.title() : title, action.symbol(), action);
}

// For one to be run in a terminal.
inline UI::View copyCommandButton(VMStudioViewModel& studio, const QString& command) {
    return VexoButton(vexoText("Copy Command", "Komutu Kopyala"), "doc.on.doc", [&studio, command] {
        studio.desktop.setClipboardText(command);
        studio.tell(vexoText("Copied `{0}` to clipboard.", "`{0}` panoya kopyalandı.", {command}));
    });
}

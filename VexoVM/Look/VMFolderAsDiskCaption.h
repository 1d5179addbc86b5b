#pragma once
#include "VexoKit/Look/VexoLook.h"

// Wherever a folder can be shared with a machine that doesn't share it live.
inline UI::View VMFolderAsDiskCaption() {
    return VexoCaption(vexoText(
        "This machine gets its first folder as a disk when it starts. What the guest writes there doesn't reach the "
        "folder.",
        "Bu makine ilk klasörünü açılışta bir disk olarak alır. Misafirin oraya yazdıkları klasöre ulaşmaz."));
}

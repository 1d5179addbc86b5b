#pragma once
#include "VexoKit/Look/VexoLook.h"

// Wherever a folder can be shared with an x86-64 machine.
inline UI::View VMFolderAsDiskCaption() {
    return VexoCaption(vexoText(
        "An x86-64 machine gets its first folder as a disk when it starts. What the guest writes there doesn't reach "
        "the folder.",
        "x86-64 makine ilk klasörünü açılışta bir disk olarak alır. Misafirin oraya yazdıkları klasöre ulaşmaz."));
}

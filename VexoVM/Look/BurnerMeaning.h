#pragma once
#include "VexoVM/Look/CopyCost.h"

// Wherever a burner is started or seen: its name alone makes people think of discs, or of a backup.
inline QString burnerMeaning() {
    return vexoText("Runs a throw-away copy of this machine. What it writes to its disks is gone when it shuts down.",
                    "Bu makinenin tek kullanımlık bir kopyasını çalıştırır. Disklerine yazdıkları kapanınca silinir.") +
           u' ' + vexoText("It can only read shared folders.", "Paylaşılan klasörleri yalnızca okuyabilir.");
}
inline QString burnerHelp(const VMStudioViewModel& studio, const QUuid& id) {
    return (burnerMeaning() + u' ' + copyCost(studio, studio.cachedAllocatedDiskBytes.value(id))).trimmed();
}

#pragma once
#include "VexoKit/Texts/VexoText.h"

// What every question says before a saved memory is discarded.
inline QString memoryLossWarning() {
    return vexoText("What wasn't saved inside the guest is lost, as if its power had been cut.",
                    "Misafir sistemde kaydedilmemiş her şey, elektriği kesilmiş gibi kaybolur.");
}

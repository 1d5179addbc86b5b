#pragma once
#include "VexoKit/Texts/VexoLanguage.h"

// The studio window's sections, in the sidebar's order.
enum class VMStudioSection {
    dashboard,
    machines,
    stacks,
    snapshots,
    portForwards,
    cloudInitAndDiskLab,
    plugins,
    mobileCompanion,
    templates,
    hostHardware,
    settings
};
QString title(VMStudioSection section, VexoLanguage language);
QString symbolName(VMStudioSection section);

// The tabs of the machine inspector.
enum class VMInspectorTab { computeAndBoot, storageAndDisks, serialConsole, guestExec, networkAndShares, portForwards };
QString title(VMInspectorTab tab, VexoLanguage language);

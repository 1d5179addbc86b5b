#pragma once
#include "VexoVMCore/Machines/VMMachineSpec.h"

// What lies here is of no use after its run: every launch empties the folder, and no archive holds it.
inline const QString burnerSessionsName = QStringLiteral("BurnerSessions");
inline QString burnerSessionsFolder(const VMMachineSpec& machine) {
    return machine.bundlePath + u'/' + burnerSessionsName;
}

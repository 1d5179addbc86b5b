#pragma once
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>

// What lies here is of no use after its run: every launch empties the folder, and no archive holds it.
inline const QString burnerSessionsName = QStringLiteral("BurnerSessions");
inline QString burnerSessionsFolder(const VMMachineSpec& machine) {
    return machine.bundlePath + u'/' + burnerSessionsName;
}

// Where a saved memory waits while its machine goes back to a snapshot. It fits the disk of this moment and no other.
inline QString replacedMemoryPath(const VMMachineSpec& machine) {
    const qint64 written = QFileInfo(machine.diskImagePath()).lastModified().toMSecsSinceEpoch();
    return burnerSessionsFolder(machine) + QStringLiteral("/replaced-memory-%1").arg(written);
}

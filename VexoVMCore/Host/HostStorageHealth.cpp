/*
 * Grades a disk by its free bytes: exactly 8 GiB is still low, exactly 16 GiB is healthy, and low
 * warns before a boot only with an installer.
 */
#include "VexoVMCore/Host/HostStorageHealth.h"

HostStorageHealth HostStorageHealth::evaluate(qint64 freeBytes) {
    if (freeBytes <= 0 || freeBytes >= lowWarningThresholdBytes) return {};
    return {freeBytes < criticalThresholdBytes ? Level::critical : Level::low, freeBytes};
}

bool HostStorageHealth::shouldWarnBeforeBoot(qint64 freeBytes, bool hasInstallerISO) {
    const Level level = evaluate(freeBytes).level;
    return level == Level::critical || (level == Level::low && hasInstallerISO);
}

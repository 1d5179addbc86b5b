/*
 * Tells a mounted drive from the bare folder that is left while it is away. Both functions climb
 * from a path towards the root and look at the file system found there; the mount point known from
 * before settles the doubtful cases.
 */
#include "VexoVMCore/Disks/StorageFolder.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoVMCore/Machines/VexoVMSettings.h"
#include <QFileInfo>
#include <QStorageInfo>

QString StorageFolder::mountPoint(const QString& folder, const QString& before, const QStringList& machines) {
    if (!Platform::driveAnswers(folder, Platform::untilDisksSpin)) return {};
    const auto exists = [](const QString& path) { return OwnFiles::exists(path); };
    QString place = folder; // whoever deleted it gets it back
    while (!exists(place)) place = QFileInfo(place).path();
    const QString now = QStorageInfo(place).rootPath();
    // With /mnt/vm before and / now, 1 < 7 means fallen back. With nothing known from before,
    // having machines is enough. One machine that is still found overrules both.
    const bool hasFallenBack = before.isEmpty() ? !machines.isEmpty() : now.size() < before.size();
    return hasFallenBack && std::ranges::none_of(machines, exists) ? QString() : now;
}

static bool isMounted(const QString& place) {
    // Newer Qt takes a place that isn't there for its own root.
    return OwnFiles::exists(place) && QStorageInfo(place).rootPath() == place;
}

bool StorageFolder::awaitsDrive(const QString& path, const VexoVMSettings& settings) {
    for (QString place = path; place.size() > 1; place = QFileInfo(place).path())
        if (Platform::awaitsDrive(place) || (place == settings.storageMountPoint && !isMounted(place))) return true;
    return false;
}

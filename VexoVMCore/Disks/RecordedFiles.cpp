#include "VexoVMCore/Disks/RecordedFiles.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QDir>

QStringList recordedFiles(const VMMachineSpec& machine) {
    QStringList files;
    for (const VMExtraDisk& disk : machine.extraDisks) {
        try {
            files += machine.extraDiskPath(disk);
        } catch (const Platform::Files::Error&) {
            // A damaged record names no file of this machine.
        }
    }
    for (const VMSnapshot& snapshot : machine.snapshots)
        files += DiskAndAPFSSnapshotEngine::snapshotFiles(snapshot, machine);
    return files;
}

QStringList namedByAny(const QList<VMMachineSpec>& machines, const QStringList& paths) {
    // By whichever way it is reached. The last part may be a link of the machine's own.
    const auto place = [](const QString& path) {
        const QFileInfo file(QDir::cleanPath(path));
        return QFileInfo(file.path()).canonicalFilePath() + u'/' + file.fileName();
    };
    QStringList named;
    for (const VMMachineSpec& machine : machines) {
        const QString folder = QFileInfo(QDir::cleanPath(machine.bundlePath)).fileName();
        const auto mayBeIts = [&](const QString& path) { return path.split(u'/').contains(folder); };
        if (std::ranges::none_of(paths, mayBeIts)) continue;
        // What is about to be deleted lies on one that has just answered within that.
        if (!Platform::driveAnswers(QFileInfo(machine.bundlePath).path(), Platform::untilDisksSpin)) continue;
        named << place(machine.bundlePath) << QFileInfo(machine.bundlePath).canonicalFilePath();
        for (const QString& file : recordedFiles(machine)) named << place(file);
    }
    QStringList found = paths;
    found.removeIf([&](const QString& path) { return !named.contains(place(path)); });
    return found;
}
